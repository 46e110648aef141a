/*
 * Ties the hosted server to its windows, tray and menus and decides when the application ends.
 * Starting takes the instance lock, then prepares the data directory, then starts the server while
 * the runtime is still getting ready. Server and window may therefore be ready in either order,
 * and whichever comes second loads the server's address. With a tray, closing the main window only
 * hides it; without one, or while quitting, it really closes. Menus are rebuilt from the current
 * state of the console and the settings after each change.
 */
import { runtimeDir } from "../src/utils/runtimeDir.ts";
import { Console } from "./console.ts";
import { Credentials } from "./credentials.ts";
import { prepareEnvironment } from "./dataDirectory.ts";
import { shellFile, shellPage } from "./files.ts";
import { HostedServer } from "./hostedServer.ts";
import { PopUps } from "./popUps.ts";
import type { Box, MenuItem, Runtime, ShellWindow, Tray } from "./runtime.ts";
import { chooseSerialPort } from "./serialPort.ts";
import { getDesktopSettings, setDesktopSettings } from "./settings.ts";

const APP_TITLE = "Tessaro";
const HIDE = "Свернуть";
const QUIT = "Выйти";

/** The window and the tray of a server that runs in the same process, and goes on when the window is closed. */
export class Shell {
  private readonly server = new HostedServer();
  private readonly console: Console;
  private readonly credentials: Credentials;
  private readonly popUps: PopUps;
  private mainWindow?: ShellWindow;
  private tray?: Tray;
  private isReady = false;
  /**
   * Set by the quit request that precedes the closing of windows; otherwise the close listener
   * would hold them back and the application couldn't quit.
   */
  private isQuitting = false;
  private closeDialogOpen = false;
  /**
   * An arrow function keeps `this` when it is passed on as a callback. It answers false for each
   * address until the server listens.
   */
  private readonly isOwnPage = (address: string) => this.server.isOwnPage(address);

  constructor(private readonly runtime: Runtime) {
    this.console = new Console(runtime);
    this.credentials = new Credentials(runtime, this.isOwnPage);
    this.popUps = new PopUps(runtime, this.isOwnPage);
  }

  /** Returns at once: the runtime gets ready only when the main script has run through. */
  start(): void {
    const { runtime } = this;
    // A second instance would start a second server on the same port.
    if (!runtime.takeSingleInstanceLock(() => this.showWindow())) {
      runtime.quit();
      return;
    }
    try {
      // Must come before startServer, which imports the server's modules only when called, so that
      // they find the environment and the working directory already set.
      prepareEnvironment(runtime);
    } catch (error) {
      void this.endWithoutData((error as Error).message);
      return;
    }
    this.console.install();
    // Not awaited, so that the window can appear with its loading page during a long start.
    void this.startServer();
    runtime.onQuitRequest(() => {
      this.isQuitting = true;
    });
    // Reached only when windows really close; a hidden one still counts as open.
    runtime.onAllWindowsClosed(() => runtime.quit());
    runtime.beforeExit(() => this.server.finish());
    runtime.onActivation(() => this.showWindow());
    runtime.onCertificateError(this.isOwnPage);
    void runtime.whenReady().then(() => {
      this.isReady = true;
      this.credentials.init();
      this.popUps.init();
      runtime.onSerialPortRequest((window, address, ports) =>
        this.isOwnPage(address) ? chooseSerialPort(window, ports) : undefined,
      );
      this.createTray();
      this.createWindow();
    });
  }

  private async startServer(): Promise<void> {
    const isAlone = await this.server.start({
      listening: (address) => this.mainWindow?.load(address),
      late: () =>
        this.tell("Сервер не запустился. Подробности в журнале logs/SystemLog.").catch(console.error),
    });
    if (!isAlone) await this.endWithoutData("С ней уже работает другой сервер.");
  }

  private async endWithoutData(reason: string): Promise<void> {
    // A box that fails is only logged, so that the application quits in any case.
    await this.tell(`Папку данных нельзя использовать: ${runtimeDir()}`, reason).catch(console.error);
    this.runtime.quit();
  }

  /** Doesn't block the process, as the runtime's own error box would, and with it the server. */
  private async tell(message: string, detail?: string): Promise<void> {
    // Boxes can't be shown earlier, and both the data directory and the server may fail before
    // that.
    await this.runtime.whenReady();
    await this.runtime.ask({ kind: "error", title: APP_TITLE, message, detail, buttons: ["OK"] });
  }

  private createWindow(): void {
    const window = this.runtime.openWindow({
      title: APP_TITLE,
      icon: shellFile("icon.png"),
      width: 1400,
      height: 900,
      bridge: shellFile("loginBridge.cjs"),
    });
    this.mainWindow = window;
    this.credentials.watchWindow(window);
    this.popUps.watchWindow(window);
    window.onCloseRequest(() => {
      // Without a tray a hidden window might be out of reach, so closing it is allowed and ends
      // the application with the last window.
      if (this.isQuitting || !this.tray) return true;
      // The question takes time, but the listener must answer now: closing is refused, and the
      // outcome of the box hides the window or quits.
      this.onWindowCloseRequest(window).catch(console.error);
      return false;
    });
    window.onClosed(() => {
      // showWindow then opens a new window instead of calling a closed one.
      this.mainWindow = undefined;
    });
    // If the server already listens, its `listening` callback found no window to load, so the
    // address is taken from here. Otherwise the loading page stays until that callback replaces
    // it.
    window.load(this.server.url ?? shellPage("loading.html"));
  }

  private showWindow(): void {
    // A second start or a click in the dock can come before windows may be created; the first one
    // appears by itself.
    if (!this.isReady) return;
    if (!this.mainWindow) {
      this.createWindow();
      return;
    }
    if (this.mainWindow.isMinimized()) this.mainWindow.restore();
    this.mainWindow.show();
    this.mainWindow.focus();
  }

  private async onWindowCloseRequest(window: ShellWindow): Promise<void> {
    if (!this.settings.warnOnClose) {
      window.hide();
      return;
    }
    // Further clicks on the close button don't stack up boxes. The flag is cleared even when
    // asking fails.
    if (this.closeDialogOpen) return;
    this.closeDialogOpen = true;
    const { button, isTicked } = await window.ask(closeWarning(this.runtime.platform)).finally(() => {
      this.closeDialogOpen = false;
    });
    // Cancelling leaves the window open and drops the tick as well, so the warning comes again
    // next time.
    if (button !== HIDE && button !== QUIT) return;
    if (isTicked) this.setWarnOnClose(false);
    // The window may have gone while the box was open, hence the optional call.
    if (button === QUIT) this.runtime.quit();
    else this.mainWindow?.hide();
  }

  private get settings() {
    return getDesktopSettings(this.runtime.settingsDirectory);
  }

  private setWarnOnClose(warnOnClose: boolean): void {
    setDesktopSettings(this.runtime.settingsDirectory, { warnOnClose });
    // The tick in the menu shows the same setting, which can also be changed from the closing box.
    this.updateTrayMenu();
  }

  private createTray(): void {
    this.console.setOnClose(() => this.updateTrayMenu());
    try {
      this.tray = this.runtime.createTray(shellFile("tray.png"));
      this.tray.setTooltip(APP_TITLE);
      this.tray.onClick(() => this.showWindow());
    } catch (error) {
      // Some Linux desktops have none. The application then ends with its last window.
      console.error(error);
    }
    // Outside the try block, because the dock menu is wanted even when there is no tray.
    this.updateTrayMenu();
  }

  /** Some Linux trays don't redraw a tick that has changed, so the menus are always made anew. */
  private updateTrayMenu(): void {
    const items = this.appMenuItems();
    this.runtime.setDockMenu(items);
    // Only the tray menu gets an item to quit, since macOS adds its own to the dock menu.
    this.tray?.setMenu([...items, "separator", { label: "Выход", click: () => this.runtime.quit() }]);
  }

  private appMenuItems(): MenuItem[] {
    const { runtime, server } = this;
    return [
      { label: "Открыть", click: () => this.showWindow() },
      {
        label: "Открыть в браузере",
        // Does nothing until the server has an address.
        click: () => server.url && runtime.openInBrowser(server.url).catch(console.error),
      },
      "separator",
      { label: "Консоль", isTicked: this.console.isOpen(), click: () => this.toggleConsole() },
      { label: "Папка данных", click: () => runtime.openFolder(process.cwd()).catch(console.error) },
      { label: "Забыть сохранённый пароль", click: () => this.credentials.forget() },
      {
        label: "Предупреждать при закрытии окна",
        isTicked: this.settings.warnOnClose,
        click: (isTicked) => this.setWarnOnClose(isTicked),
      },
    ];
  }

  /**
   * Only opening redraws the menus here; for closing, createTray has given the console a listener
   * that does it.
   */
  private toggleConsole(): void {
    if (this.console.isOpen()) {
      this.console.close();
      return;
    }
    this.console.open(`${APP_TITLE} - Консоль`, shellFile("icon.png"));
    this.updateTrayMenu();
  }
}

/**
 * The labels of the first two buttons are the constants that onWindowCloseRequest compares with.
 * The last one is also the answer when the box is dismissed, and so leaves the window as it is.
 */
function closeWarning(platform: NodeJS.Platform): Box {
  return {
    kind: "info",
    title: APP_TITLE,
    message: "Приложение продолжит работать в фоне",
    detail: [
      "После закрытия окна сервер Tessaro и обмен с контроллерами продолжат работать.",
      `Открыть окно снова можно через ${trayPlaceName(platform)}.`,
      'Чтобы завершить работу полностью, нажмите "Выйти" или выберите "Выход" в меню значка.',
    ].join("\n"),
    buttons: [HIDE, QUIT, "Отмена"],
    checkbox: "Больше не показывать",
  };
}

function trayPlaceName(platform: NodeJS.Platform): string {
  if (platform === "win32") return "значок в области уведомлений (рядом с часами)";
  if (platform === "darwin") return "значок в строке меню или в Dock";
  // Covers Linux and each platform not named above.
  return "значок в области уведомлений (трее)";
}
