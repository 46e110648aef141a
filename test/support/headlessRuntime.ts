import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll } from "vitest";
import type {
  Answer,
  Box,
  MenuCommand,
  MenuItem,
  PortChooser,
  Runtime,
  ShellWindow,
  WindowOptions,
} from "../../desktop/runtime.ts";
import { until } from "./until.ts";

const nothing = () => {};

const users = mkdtempSync(join(tmpdir(), "tessaro-users-"));
afterAll(() => rmSync(users, { recursive: true }));

/** A desktop without a screen: tests see its windows, boxes and menus, and do what its user would. */
export class HeadlessRuntime implements Runtime {
  platform: NodeJS.Platform = "linux";
  isPackaged = true;
  executable = "/opt/Tessaro/tessaro";
  homeDirectory = "/home/operator";
  readonly settingsDirectory = mkdtempSync(join(users, "user-"));
  /** It keeps secrets by writing them backwards. */
  secretStore = "gnome_libsecret";
  readonly secrets = {
    isAvailable: async () => true,
    store: () => this.secretStore,
    encrypt: async (text: string) => Buffer.from([...text].reverse().join("")),
    decrypt: async (bytes: Buffer) => [...bytes.toString()].reverse().join(""),
  };

  isAlone = true;
  hasTray = true;
  hasQuit = false;
  /** Those that are open, and the boxes that wait for an answer. */
  readonly windows: HeadlessWindow[] = [];
  readonly boxes: OpenBox[] = [];
  /** What the system browser and the file manager were asked for. */
  readonly opened: string[] = [];
  trayMenu: MenuItem[] = [];

  // What happens to the program from outside.
  getReady = nothing;
  startSecond = nothing;
  clickTray = nothing;
  activate = nothing;
  endDownload: (window: ShellWindow) => void = nothing;
  trusts: (address: string) => boolean = () => false;
  wantPort: PortChooser = () => undefined;
  private readonly ready = new Promise<void>((resolve) => {
    this.getReady = resolve;
  });
  private isQuitting = false;
  private requestQuit = nothing;
  private closeAll = nothing;
  private finish = async () => {};
  private readonly requests = new Map<string, (sender: string) => unknown>();
  private readonly messages = new Map<string, (sender: string, content: unknown) => void>();

  /** The box that is open, or the next one. */
  async box(): Promise<OpenBox> {
    await until(() => this.boxes.length > 0);
    return this.boxes[0] as OpenBox;
  }

  /** The item of the tray menu. */
  item(label: string): MenuCommand {
    const found = this.trayMenu.find((item) => item !== "separator" && item.label === label);
    if (!found || found === "separator") throw new Error(`The tray menu has no "${label}".`);
    return found;
  }

  click(label: string): void {
    const { isTicked, click } = this.item(label);
    click(!isTicked);
  }

  /** As the page at `sender` asks it. */
  request(name: string, sender: string): unknown {
    return this.requests.get(name)?.(sender);
  }

  tell(name: string, sender: string, content: unknown): void {
    this.messages.get(name)?.(sender, content);
  }

  forgetWindow(window: HeadlessWindow): void {
    this.windows.splice(this.windows.indexOf(window), 1);
    if (this.windows.length === 0 && !this.isQuitting) this.closeAll();
  }

  takeSingleInstanceLock(onSecondStart: () => void): boolean {
    this.startSecond = onSecondStart;
    return this.isAlone;
  }
  whenReady = () => this.ready;
  onQuitRequest(listener: () => void): void {
    this.requestQuit = listener;
  }
  onAllWindowsClosed(listener: () => void): void {
    this.closeAll = listener;
  }
  onActivation(listener: () => void): void {
    this.activate = listener;
  }
  beforeExit(finish: () => Promise<void>): void {
    this.finish = finish;
  }
  quit(): void {
    this.isQuitting = true;
    this.requestQuit();
    for (const window of [...this.windows]) window.close();
    void this.finish().then(() => {
      this.hasQuit = true;
    });
  }

  openWindow(options: WindowOptions): HeadlessWindow {
    const window = new HeadlessWindow(this, options);
    this.windows.push(window);
    return window;
  }
  onCertificateError(isAccepted: (address: string) => boolean): void {
    this.trusts = isAccepted;
  }
  onDownloadEnd(listener: (window: ShellWindow) => void): void {
    this.endDownload = listener;
  }
  onSerialPortRequest(choose: PortChooser): void {
    this.wantPort = choose;
  }
  createTray() {
    if (!this.hasTray) throw new Error("This desktop has no tray.");
    return {
      setTooltip: nothing,
      setMenu: (items: MenuItem[]) => {
        this.trayMenu = items;
      },
      onClick: (listener: () => void) => {
        this.clickTray = listener;
      },
    };
  }
  setDockMenu(): void {}
  ask(box: Box): Promise<Answer> {
    return new Promise((resolve) => {
      const answer = (button: string, isTicked = false) => {
        if (!box.buttons.includes(button)) throw new Error(`The box has no button "${button}".`);
        this.boxes.splice(this.boxes.indexOf(open), 1);
        resolve({ button, isTicked });
      };
      const open = { ...box, answer };
      this.boxes.push(open);
    });
  }
  async openInBrowser(address: string): Promise<void> {
    this.opened.push(address);
  }
  async openFolder(path: string): Promise<void> {
    this.opened.push(path);
  }
  onRequest(name: string, answer: (sender: string) => unknown): void {
    this.requests.set(name, answer);
  }
  onMessage(name: string, listener: (sender: string, content: unknown) => void): void {
    this.messages.set(name, listener);
  }
}

interface OpenBox extends Box {
  answer(button: string, isTicked?: boolean): void;
}

export class HeadlessWindow implements ShellWindow {
  address = "";
  state: "shown" | "hidden" | "minimized" = "shown";
  /** Takes what the shell sends to the page. */
  receive: (name: string, content: unknown) => void = nothing;
  private mayClose = () => true;
  private readonly closedListeners: (() => void)[] = [];
  private readonly navigationListeners: ((address: string) => void)[] = [];
  private isAllowed: (address: string) => boolean = () => false;
  private opened: (window: ShellWindow) => void = nothing;

  constructor(
    private readonly runtime: HeadlessRuntime,
    readonly options: WindowOptions,
  ) {}

  /** The page has led to another one. */
  navigate(address: string): void {
    this.address = address;
    for (const listener of this.navigationListeners) listener(address);
  }

  /** The page opens another window, if it may. */
  openPopUp(address: string): HeadlessWindow | undefined {
    if (!this.isAllowed(address)) return undefined;
    const window = this.runtime.openWindow(this.options);
    this.opened(window);
    return window;
  }

  load(address: string): void {
    this.navigate(address);
  }
  show = () => {
    this.state = "shown";
  };
  restore = this.show;
  focus = nothing;
  hide = () => {
    this.state = "hidden";
  };
  isMinimized = () => this.state === "minimized";
  close(): void {
    if (!this.mayClose()) return;
    for (const listener of this.closedListeners) listener();
    this.runtime.forgetWindow(this);
  }
  ask(box: Box): Promise<Answer> {
    return this.runtime.ask(box);
  }
  send(name: string, content: unknown): void {
    this.receive(name, content);
  }
  onCloseRequest(mayClose: () => boolean): void {
    this.mayClose = mayClose;
  }
  onClosed(listener: () => void): void {
    this.closedListeners.push(listener);
  }
  onNavigation(listener: (address: string) => void): void {
    this.navigationListeners.push(listener);
  }
  onPopUp(isAllowed: (address: string) => boolean, opened: (window: ShellWindow) => void): void {
    this.isAllowed = isAllowed;
    this.opened = opened;
  }
}
