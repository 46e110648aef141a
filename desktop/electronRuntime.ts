/*
 * Implements the Runtime interface with Electron, turning its events and option objects into the
 * plain callbacks and values that the shell works with. Windows from openWindow and the pop-ups
 * they open both pass through wrap, which registers them by their web contents. Session events,
 * which name only web contents, are led back to the same wrapper through that map. Boxes and menus
 * are translated by small helpers on the way in, and the answers of boxes on the way out.
 */
import {
  app,
  BrowserWindow,
  type BrowserWindowConstructorOptions,
  dialog,
  ipcMain,
  Menu,
  type MessageBoxOptions,
  safeStorage,
  session,
  shell,
  Tray,
  type WebContents,
} from "electron";
import type { Answer, Box, MenuItem, Runtime, ShellWindow, WindowOptions } from "./runtime.ts";

/**
 * Listeners compare windows by identity, as the set in PopUps does, so an event must yield the
 * very wrapper that was handed out before. Weak keys let the entry go with its window.
 */
const windows = new WeakMap<WebContents, ShellWindow>();

export const electronRuntime: Runtime = {
  platform: process.platform,
  isPackaged: app.isPackaged,
  executable: app.getPath("exe"),
  homeDirectory: app.getPath("home"),
  settingsDirectory: app.getPath("userData"),

  secrets: {
    isAvailable: () => safeStorage.isAsyncEncryptionAvailable(),
    store: () => safeStorage.getSelectedStorageBackend(),
    encrypt: (text) => safeStorage.encryptStringAsync(text),
    decrypt: async (bytes) => (await safeStorage.decryptStringAsync(bytes)).result,
  },

  // The listener is told of later starts only in the instance that holds the lock; for the others
  // the answer is false.
  takeSingleInstanceLock(onSecondStart) {
    app.on("second-instance", onSecondStart);
    return app.requestSingleInstanceLock();
  },
  whenReady: () => app.whenReady(),
  onQuitRequest: (listener) => void app.on("before-quit", listener),
  onAllWindowsClosed: (listener) => void app.on("window-all-closed", listener),
  onActivation: (listener) => void app.on("activate", listener),
  // Electron doesn't wait for asynchronous listeners, so quitting is stopped until `finish` has
  // settled, even if it failed. It must end with exit: calling quit again would emit "will-quit"
  // once more and come back here.
  beforeExit(finish) {
    app.on("will-quit", (event) => {
      event.preventDefault();
      void finish().finally(() => app.exit());
    });
  },
  quit: () => app.quit(),

  openWindow(options) {
    const window = new BrowserWindow(look(options, options.bridge));
    // The window keeps its own title, whatever page it shows.
    window.on("page-title-updated", (event) => event.preventDefault());
    return wrap(window, options);
  },
  onCertificateError(isAccepted) {
    app.on("certificate-error", (event, _contents, address, _error, _certificate, callback) => {
      // Without this Electron rejects the certificate itself and the answer below has no effect.
      event.preventDefault();
      callback(isAccepted(address));
    });
  },
  onDownloadEnd(listener) {
    session.defaultSession.on("will-download", (_event, item, contents) => {
      const window = windows.get(contents);
      // "done" also comes for cancelled and interrupted downloads, so the listener learns of the
      // end, not of success. Downloads from contents without a wrapper are passed over.
      if (window) item.once("done", () => listener(window));
    });
  },
  onSerialPortRequest(choose) {
    session.defaultSession.on("select-serial-port", async (event, ports, contents, callback) => {
      event.preventDefault();
      const window = windows.get(contents);
      const offered = ports.map(({ portId, portName, displayName }) => ({
        id: portId,
        name: portName,
        device: displayName,
      }));
      // The fallback answers the page also when its window is unknown, its address is refused or
      // the user chose nothing; otherwise its request would stay pending.
      callback((window && (await choose(window, contents.getURL(), offered))) ?? "");
    });
  },

  createTray(icon) {
    const tray = new Tray(icon);
    return {
      setTooltip: (text) => tray.setToolTip(text),
      setMenu: (items) => tray.setContextMenu(menuOf(items)),
      onClick: (listener) => void tray.on("click", listener),
    };
  },
  // Electron has `dock` on macOS only.
  setDockMenu: (items) => app.dock?.setMenu(menuOf(items)),
  ask: async (box) => answerOf(box, await dialog.showMessageBox(messageBox(box))),
  openInBrowser: (address) => shell.openExternal(address),
  openFolder: async (path) => void (await shell.openPath(path)),

  // The sender's frame can be gone by the time the message is handled, hence the optional access.
  onRequest: (name, answer) => ipcMain.handle(name, (event) => answer(event.senderFrame?.url ?? "")),
  onMessage(name, listener) {
    ipcMain.on(name, (event, content) => listener(event.senderFrame?.url ?? "", content));
  },
};

/**
 * The bridge is a parameter of its own, although the options contain one, so that pop-ups can take
 * over the rest of the look without it.
 */
function look(options: WindowOptions, bridge?: string): BrowserWindowConstructorOptions {
  const { title, icon, width, height } = options;
  const isolation = { sandbox: true, contextIsolation: true, nodeIntegration: false };
  return {
    title,
    icon,
    width,
    height,
    autoHideMenuBar: true,
    // Without plugins there is no viewer for PDF files.
    webPreferences: { ...isolation, plugins: true, preload: bridge },
  };
}

function wrap(window: BrowserWindow, options: WindowOptions): ShellWindow {
  const { webContents } = window;
  const wrapped: ShellWindow = {
    // It also fails when a page leads on to another at once, as the start page does to the login.
    load: (address) => void window.loadURL(address).catch(() => {}),
    show: () => window.show(),
    hide: () => window.hide(),
    focus: () => window.focus(),
    restore: () => window.restore(),
    isMinimized: () => window.isMinimized(),
    close: () => window.close(),
    ask: async (box) => answerOf(box, await dialog.showMessageBox(window, messageBox(box))),
    send: (name, content) => webContents.send(name, content),

    onCloseRequest(mayClose) {
      // Electron looks at the event as soon as its listeners return, so `mayClose` has to decide
      // synchronously. Whoever wants to ask the user first answers false and closes or hides the
      // window later.
      window.on("close", (event) => {
        if (!mayClose()) event.preventDefault();
      });
    },
    onClosed: (listener) => void window.on("closed", listener),
    onNavigation: (listener) => void webContents.on("did-navigate", (_event, address) => listener(address)),
    onPopUp(isAllowed, opened) {
      // Leaving out the second argument of look leaves the preload script undefined.
      webContents.setWindowOpenHandler(({ url }) =>
        isAllowed(url)
          ? { action: "allow", overrideBrowserWindowOptions: look(options) }
          : { action: "deny" },
      );
      // Wrapping the child registers it too, so that downloads and serial port requests from it
      // find their window.
      webContents.on("did-create-window", (child) => opened(wrap(child, options)));
    },
  };
  windows.set(webContents, wrapped);
  return wrapped;
}

/**
 * The indexes follow the order of the buttons: with three of them the default is 0 and dismissing
 * answers 2, with a single "OK" both are 0. `noLink` keeps Windows from showing buttons as large
 * command links.
 */
function messageBox({ kind, checkbox, ...texts }: Box): MessageBoxOptions {
  return {
    ...texts,
    type: kind,
    defaultId: 0,
    cancelId: texts.buttons.length - 1,
    checkboxLabel: checkbox,
    noLink: true,
  };
}

function answerOf(
  { buttons }: Box,
  { response, checkboxChecked }: { response: number; checkboxChecked: boolean },
): Answer {
  // Callers compare labels rather than positions, so the labels within one box should differ.
  return { button: buttons[response] ?? "", isTicked: checkboxChecked };
}

/**
 * An item is a checkbox when `isTicked` is defined, not when it is true: false gives an unticked
 * box, undefined an ordinary command.
 */
function menuOf(items: MenuItem[]): Menu {
  return Menu.buildFromTemplate(
    items.map((item) =>
      item === "separator"
        ? { type: "separator" }
        : {
            label: item.label,
            type: item.isTicked === undefined ? "normal" : "checkbox",
            checked: item.isTicked,
            // Electron has already flipped a checkbox when it calls this, so `checked` is the new
            // state.
            click: ({ checked }) => item.click(checked),
          },
    ),
  );
}
