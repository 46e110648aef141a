// Loaded before the built desktop program, in a plain process. It takes the place of the runtime: that answers whatever
// is asked, and is ready when the main script has run through.
import { register } from "node:module";

const stub = `
  const anything = new Proxy(function () {}, {
    get: (_target, name) => (name === "then" ? undefined : anything),
    apply: () => anything,
    construct: () => anything,
  });
  export const app = {
    getPath: () => process.env.APP_DATA_DIR,
    on: () => {},
    requestSingleInstanceLock: () => true,
    whenReady: () => new Promise((resolve) => setImmediate(resolve)),
  };
  export {
    anything as BrowserWindow,
    anything as dialog,
    anything as ipcMain,
    anything as Menu,
    anything as safeStorage,
    anything as session,
    anything as shell,
    anything as Tray,
  };
`;
const hook = `
  export const resolve = (name, context, next) =>
    name === "electron" ? { url: ${JSON.stringify(asUrl(stub))}, shortCircuit: true } : next(name, context);
`;
register(asUrl(hook));

function asUrl(script) {
  return `data:text/javascript,${encodeURIComponent(script)}`;
}
