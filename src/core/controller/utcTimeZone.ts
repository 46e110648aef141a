import type { Models } from "../../models/registry.ts";
import { isOk } from "../../utils/response.ts";

/** The time zone of a controller's clock. */
export class utcTimeZoneClass {
  id = 1;
  /** In milliseconds; none until the first look-up has worked. One that fails keeps the last. */
  GMTOffset: number | undefined;
  private offsetOf: number | undefined;

  constructor(private readonly models: Models) {}

  /** The id as a reference: there is no row for it while no zone is chosen. */
  get rowId(): number | null {
    return this.offsetOf === this.id ? this.id : null;
  }

  /** Looks the offset up unless it is known. */
  async sync(id = this.id): Promise<void> {
    this.id = id;
    if (this.offsetOf === id) return;
    const offset = await this.models.utcTimeZone.getGMTOffset(id);
    if (!isOk(offset) || this.id !== id) return;
    this.GMTOffset = offset.data;
    this.offsetOf = id;
  }
}
