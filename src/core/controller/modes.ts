import { ControllerMode } from "../vantelTypes.ts";

export interface ModeValues {
  blockMode?: number | null;
  fireMode?: boolean | number | null;
  securMode?: boolean | number | null;
  /* Only shown: */
  doorState?: number;
  buttonState?: number;
  doorBlock?: number;
  lockState?: number;
}

/** The modes of a controller, as they are stored or as it reports them. */
export class ControllerModes {
  constructor(private current: ModeValues) {}

  get blockMode() {
    const code = this.current.blockMode;
    return { code, name: ControllerMode.getNameByCode(code) };
  }

  get fire(): ModeValues["fireMode"] {
    return this.current.fireMode;
  }

  get security(): ModeValues["securMode"] {
    return this.current.securMode;
  }

  /** Takes over the given values. */
  update(values: ModeValues): void {
    const given = Object.entries(values).filter(([, value]) => value != null);
    this.current = { ...this.current, ...Object.fromEntries(given) };
  }

  values() {
    return { ...this.current, blockMode: this.blockMode };
  }
}
