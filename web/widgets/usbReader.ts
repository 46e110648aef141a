import { LANG_FILE } from "../runtime/language.ts";
import { type ReaderModel, readBanner, readCard } from "./readerLines.ts";

/** What the page uses of the browser's serial ports. */
interface Port {
  readable: ReadableStream<Uint8Array> | null;
  writable: WritableStream<Uint8Array> | null;
  open(settings: { baudRate: number }): Promise<void>;
  close(): Promise<void>;
}

interface Serial {
  requestPort(): Promise<Port>;
  getPorts(): Promise<Port[]>;
}

const BAUD_RATE = 9600;
const HELLO = new Uint8Array([0x69, 0x13, 0x10]);

type Title = "extReader" | "extReaderOn" | "extReaderOff";

/** A card reader on the desk, which the browser talks to without the server. Browsers allow it on HTTPS and localhost. */
export class UsbReader {
  readonly #serial = (navigator as { serial?: Serial }).serial;
  #model?: ReaderModel;
  /** Ends the read loop and frees its port. */
  #release?: () => Promise<void>;

  #isConnecting = false;

  constructor(
    /** Asks for another port. It tells the state of the reader. */
    private readonly button: HTMLButtonElement,
    /** Takes the number of a card, as six hexadecimal digits. */
    private readonly onCard: (number: string) => void,
  ) {
    button.disabled = !this.#serial;
    this.#show(this.#serial ? "extReader" : "extReaderOff");
    button.addEventListener("click", () => this.#connect((serial) => serial.requestPort()));
  }

  /** Takes the first port that was granted before, unless the reader is connected already. */
  async start(): Promise<void> {
    if (!this.#release) await this.#connect(async (serial) => (await serial.getPorts())[0]);
  }

  async #connect(choose: (serial: Serial) => Promise<Port | undefined>): Promise<void> {
    if (!this.#serial || this.#isConnecting) return;
    this.#isConnecting = true;
    try {
      await this.#release?.();
      const port = await choose(this.#serial);
      if (port) await this.#open(port);
    } catch {
      // Nobody has chosen a port, or another program has it. The next click tries again.
    } finally {
      this.#isConnecting = false;
    }
  }

  async #open(port: Port): Promise<void> {
    await port.open({ baudRate: BAUD_RATE });
    const writer = port.writable?.getWriter();
    await writer?.write(HELLO);
    writer?.releaseLock();
    const reader = port.readable?.getReader();
    if (!reader) return;
    this.#show("extReaderOn");
    const reading = this.#read(reader)
      .catch(() => {})
      .finally(async () => {
        reader.releaseLock();
        this.#release = undefined;
        this.#show("extReader");
        await port.close().catch(() => {});
      });
    this.#release = async () => {
      await reader.cancel().catch(() => {});
      await reading;
    };
  }

  async #read(reader: ReadableStreamDefaultReader<Uint8Array>): Promise<void> {
    const decoder = new TextDecoder();
    let unit = "";
    for (;;) {
      const { value, done } = await reader.read();
      if (done) return;
      unit += decoder.decode(value, { stream: true });
      if (!unit.includes("\r\n")) continue;
      this.#take(unit);
      unit = "";
    }
  }

  #take(unit: string): void {
    const banner = readBanner(unit);
    if (banner) {
      this.#model = banner.model;
      this.#show("extReaderOn", `${LANG_FILE.identifierModal[banner.model.text]} ${banner.serial}`);
    }
    const card = readCard(unit, this.#model);
    if (card) this.onCard(card);
  }

  #show(title: Title, text: string = LANG_FILE.identifierModal[title]): void {
    this.button.ariaLabel = text;
    this.button.classList.toggle("btn-success", title === "extReaderOn");
  }
}
