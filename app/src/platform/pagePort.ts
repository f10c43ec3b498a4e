/**
 * The name of the browser's function that reaches this process. The script below takes it away before any script of the
 * page runs, and leaves in its place the function that receives answers and pushes.
 */
export const BINDING = 'brindlemarkPort';

const CREATE_PORT = `
function createPort(sendText, name) {
  const pending = new Map();
  const listeners = new Map();
  let lastId = 0;
  const pack = value => value === undefined ? [] : [value];
  const post = (id, channel, args) => sendText(JSON.stringify({ id, channel, args: args.map(pack) }));
  const receive = text => {
    const { id, value, error, channel, payload } = JSON.parse(text);
    if (id === undefined) {
      const values = payload.map(packed => packed[0]);
      for (const listener of [...listeners.get(channel) ?? []]) listener.call(undefined, ...values);
      return;
    }
    const request = pending.get(id);
    pending.delete(id);
    if (error === undefined) request?.resolve(value[0]);
    else request?.reject(new Error(error));
  };
  Object.defineProperty(globalThis, name, { value: receive });
  return Object.freeze({
    request: (channel, ...args) => new Promise((resolve, reject) => {
      const id = ++lastId;
      post(id, channel, args);
      pending.set(id, { resolve, reject });
    }),
    send: (channel, ...args) => post(undefined, channel, args),
    subscribe: (channel, listener) => {
      const entry = (...values) => listener(...values);
      if (!listeners.has(channel)) listeners.set(channel, new Set());
      listeners.get(channel).add(entry);
      return () => { listeners.get(channel).delete(entry); };
    },
  });
}`;

/** The script for every new document of a window: it publishes the bridge in own page files only. */
export function wrapBridge(bridge: string, pagesAddress: string): string {
  return `(() => {
  const name = ${JSON.stringify(BINDING)};
  const sendText = globalThis[name];
  delete globalThis[name];
  if (window !== window.top || !location.href.startsWith(${JSON.stringify(pagesAddress)})) return;
  ${CREATE_PORT}
  ((port) => {
${bridge}
  })(createPort(sendText, name));
})();`;
}
