type Page = {
  /** The binding through which the page's messages go out. */
  binding: string;
  /** The event by which messages come in: no page knows its name. */
  inbox: string;
  /** What the shell adds to the start arguments of a page's process. */
  arguments: string[];
};

type Listener = (event: object, ...values: unknown[]) => void;

/**
 * Gives the bridge script what it requires of the shell. This runs before every page's own scripts and travels there
 * as text, so it uses nothing from outside of itself.
 */
export function runBridge(
  { binding, inbox, arguments: argv }: Page,
  bridge: (require: (name: string) => object, process: object, module: object, exports: object) => void,
): void {
  const globals = window as unknown as Record<string, (message: string) => void>;
  const post = globals[binding]!;
  delete globals[binding];
  if (window.top !== window) return;

  const listeners = new Map<string, Listener[]>();
  const answers: PromiseWithResolvers<unknown>[] = [];
  addEventListener(inbox, (event) => {
    const { channel, values = [], answerTo, error } = JSON.parse((event as CustomEvent<string>).detail);
    if (answerTo === undefined)
      for (const listener of [...(listeners.get(channel) ?? [])]) listener({}, ...values);
    else if (error) answers[answerTo]?.reject(new Error(error));
    else answers[answerTo]?.resolve(values[0]);
  });

  const ipcRenderer = {
    send: (channel: string, ...values: unknown[]) => post(JSON.stringify({ channel, values })),
    invoke(channel: string, ...values: unknown[]) {
      const answer = Promise.withResolvers<unknown>();
      post(JSON.stringify({ channel, values, asks: answers.push(answer) - 1 }));
      return answer.promise;
    },
    on: (channel: string, listener: Listener) =>
      listeners.set(channel, [...(listeners.get(channel) ?? []), listener]),
    off(channel: string, listener: Listener) {
      listeners.set(channel, listeners.get(channel)?.filter((one) => one !== listener) ?? []);
    },
  };

  /** Page and bridge share no object: each gets copies of the other's values, and functions that pass on copies. */
  const copy = (value: unknown): unknown => {
    if (typeof value === "function") return (...values: unknown[]) => copy(value(...values.map(copy)));
    if (value instanceof Promise) return value.then(copy);
    if (Array.isArray(value)) return value.map(copy);
    if (typeof value !== "object" || value === null) return value;
    return Object.freeze(Object.fromEntries(Object.entries(value).map(([key, part]) => [key, copy(part)])));
  };
  const contextBridge = {
    exposeInMainWorld: (name: string, api: object) =>
      Object.defineProperty(window, name, { value: copy(api), enumerable: true }),
  };

  const module = { exports: {} };
  const shell: Record<string, object> = { electron: { contextBridge, ipcRenderer } };
  const require = (name: string) => {
    if (!shell[name]) throw new Error(`module not found: ${name}`);
    return shell[name];
  };
  bridge(require, { argv }, module, module.exports);
}
