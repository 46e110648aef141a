/**
 * What the shell needs of the program that gives it windows, a tray and boxes. Implementations only pass calls on:
 * everything that decides something stands above them.
 */
export interface Runtime {
  readonly platform: NodeJS.Platform;
  readonly isPackaged: boolean;
  /** The path of the running program. */
  readonly executable: string;
  readonly homeDirectory: string;
  /** Where this user's settings of the program lie. */
  readonly settingsDirectory: string;
  readonly secrets: Secrets;

  /** Answers false when another instance holds the lock. That one is told. */
  takeSingleInstanceLock(onSecondStart: () => void): boolean;
  whenReady(): Promise<void>;
  onQuitRequest(listener: () => void): void;
  onAllWindowsClosed(listener: () => void): void;
  /** A click on the icon in the macOS dock. */
  onActivation(listener: () => void): void;
  /** The process ends when `finish` has. */
  beforeExit(finish: () => Promise<void>): void;
  quit(): void;

  openWindow(options: WindowOptions): ShellWindow;
  /** Asked for each address whose certificate isn't trusted. */
  onCertificateError(isAccepted: (address: string) => boolean): void;
  onDownloadEnd(listener: (window: ShellWindow) => void): void;
  /** A page wants a serial port, and gets the one whose id is answered. */
  onSerialPortRequest(choose: PortChooser): void;

  /** Throws where the desktop has no tray. */
  createTray(icon: string): Tray;
  /** Does nothing where there is no dock. */
  setDockMenu(items: MenuItem[]): void;
  ask(box: Box): Promise<Answer>;
  openInBrowser(address: string): Promise<void>;
  openFolder(path: string): Promise<void>;

  /** Answers a request of pages. `sender` is the address of the frame that asks. */
  onRequest(name: string, answer: (sender: string) => unknown): void;
  onMessage(name: string, listener: (sender: string, content: unknown) => void): void;
}

export interface WindowOptions {
  title: string;
  icon: string;
  width: number;
  height: number;
  /** The script that runs before those of each page, and is their only way to the shell. */
  bridge: string;
}

/** Its pages run isolated from the shell, and its menu bar is hidden. */
export interface ShellWindow {
  load(address: string): void;
  show(): void;
  hide(): void;
  focus(): void;
  restore(): void;
  isMinimized(): boolean;
  close(): void;
  /** A box that belongs to the window. */
  ask(box: Box): Promise<Answer>;
  send(name: string, content: unknown): void;

  onCloseRequest(mayClose: () => boolean): void;
  onClosed(listener: () => void): void;
  /** The window, not a frame in it, has come to another page. */
  onNavigation(listener: (address: string) => void): void;
  /** A page wants to open another window. One that is allowed looks like this one, without its bridge. */
  onPopUp(isAllowed: (address: string) => boolean, opened: (window: ShellWindow) => void): void;
}

export interface Tray {
  setTooltip(text: string): void;
  setMenu(items: MenuItem[]): void;
  onClick(listener: () => void): void;
}

export type MenuItem = "separator" | MenuCommand;

export interface MenuCommand {
  label: string;
  /** Only items that can be ticked have it. */
  isTicked?: boolean;
  /** Is told the new state of the tick. */
  click(isTicked: boolean): void;
}

export interface Box {
  kind: "info" | "question" | "error";
  title: string;
  message: string;
  detail?: string;
  /** The first one is the default, and the last one the answer of whoever dismisses the box. */
  buttons: string[];
  /** The label of a box to tick. */
  checkbox?: string;
}

export interface Answer {
  button: string;
  isTicked: boolean;
}

export interface SerialPort {
  id: string;
  name: string;
  /** What its device calls itself. */
  device?: string;
}

export type PortChooser = (
  window: ShellWindow,
  address: string,
  ports: SerialPort[],
) => Promise<string | undefined> | undefined;

/** The protection of secrets by the operating system. It may ask its user first, so nothing here waits for it. */
interface Secrets {
  isAvailable(): Promise<boolean>;
  /** The name of the secret store on Linux. */
  store(): string;
  encrypt(text: string): Promise<Buffer>;
  decrypt(bytes: Buffer): Promise<string>;
}
