/**
 * Lies in the place of Electron beside a packaged core, which then believes to run on Windows. Its windows are empty,
 * every question gets the answer of its first button, and whatever is not defined here does nothing.
 */
const { EventEmitter } = require("node:events");
const { mkdirSync } = require("node:fs");
const { request } = require("node:http");
const { join } = require("node:path");

const { STAND_IN_HOME: home, STAND_IN_RESOURCES: resourcesPath } = process.env;
/** A box that is closed at once counts as no answer. */
const READING_MS = 400;
Object.defineProperty(process, "platform", { value: "win32" });
Object.assign(process, { resourcesPath, getSystemVersion: () => "10.0.22631" });

/**
 * Wraps the known members in an emitter whose missing members are functions that do nothing.
 * "then" stays undefined: otherwise await would take the object for a promise, and wait forever
 * for a function that never resolves it.
 */
const lenient = (known) =>
  new Proxy(Object.assign(new EventEmitter(), known), {
    get: (target, key) => (key in target || key === "then" ? target[key] : () => {}),
  });

const app = lenient({
  isPackaged: true,
  getVersion: () => "0.1.0",
  getPath(name) {
    mkdirSync(join(home, name), { recursive: true });
    return join(home, name);
  },
  requestSingleInstanceLock: () => true,
  whenReady: async () => {},
  // Listeners run within emit, so isHeld is settled when it is read. A listener that prevents the
  // default keeps the process running, and has to end it later.
  quit() {
    let isHeld = false;
    app.emit("before-quit", { preventDefault: () => (isHeld = true) });
    if (!isHeld) process.exit(0);
  },
  exit: (code) => process.exit(code),
});

/**
 * The object it returns takes the place of the one that new creates. Showing it needs two earlier
 * steps: loadURL, which sets the address, and ipc.handle, which leaves the handler to ask.
 */
function BrowserWindow({ title }) {
  let address = "";
  let answer;
  const window = lenient({
    getContentBounds: () => ({ x: 0, y: 0, width: 800, height: 600 }),
    async loadURL(url) {
      address = url;
      // Waits a turn, so that loadURL has returned before the event comes.
      setImmediate(() => window.emit("ready-to-show"));
    },
    // Asks as the page would, with the loaded address as the sender. With the title Velmora and
    // version 0.1.0 it prints "Velmora 0.1.0 answers its page", which the package test expects.
    async show() {
      const { value } = await answer({ senderFrame: { url: address } }, "velmora:bootstrap");
      console.log(`${title} ${value.version} answers its page`);
    },
    webContents: lenient({
      ipc: lenient({ handle: (_, handler) => (answer = handler) }),
      navigationHistory: lenient({}),
      getURL: () => address,
      executeJavaScript: async () => {},
    }),
  });
  return window;
}

const dialog = lenient({
  showErrorBox: (title, message) => console.log(title, message),
  async showMessageBox({ message, detail }) {
    console.log(message, detail);
    await new Promise((resolve) => setTimeout(resolve, READING_MS));
    return { response: 0 };
  },
});
const area = { x: 0, y: 0, width: 1600, height: 900 };
const display = { id: 1, bounds: area, workArea: area, scaleFactor: 1 };
const screen = lenient({ getPrimaryDisplay: () => display, getAllDisplays: () => [display] });
const pageSession = lenient({ protocol: lenient({}), webRequest: lenient({}) });
const session = lenient({ fromPartition: () => pageSession });
const image = lenient({ resize: () => image });
const nativeImage = lenient({ createFromPath: () => image, createEmpty: () => image });
const safeStorage = lenient({ isAsyncEncryptionAvailable: async () => false });
/**
 * Node's http module takes the request, without the two options that are Electron's own.
 */
const net = { request: ({ session: _, redirect: __, ...options }) => request(options) };
const Menu = lenient({
  // The labels go to the output, where a test can see the tray's offer.
  buildFromTemplate: (items) => console.log(items.map(({ label }) => label).join(", ")),
});
const Tray = function Tray() {
  return lenient({});
};
const [autoUpdater, globalShortcut, nativeTheme, protocol, shell, systemPreferences] = Array.from(
  { length: 6 },
  () => lenient({}),
);

module.exports = {
  app,
  autoUpdater,
  BrowserWindow,
  dialog,
  globalShortcut,
  Menu,
  nativeImage,
  nativeTheme,
  net,
  protocol,
  safeStorage,
  screen,
  session,
  shell,
  systemPreferences,
  Tray,
};
