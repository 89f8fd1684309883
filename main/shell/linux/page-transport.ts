import type { PageBridge, PageTransport } from '../desktop-shell.ts';

/** Requests below this path are calls of the page; all others ask for files. */
export const CALL_PATH = '/call/';
export const ZOOM_PATH = '/zoom/';

/** The name of the function in the page that delivers events. */
const DELIVERY = 'velmora.deliver';

/** Returns the expression that delivers an event to the page's listeners. */
export function deliveryExpression(channel: string, payload: unknown): string {
  const values = payload === undefined ? [channel] : [channel, JSON.stringify(payload)];
  return `globalThis[Symbol.for(${JSON.stringify(DELIVERY)})]?.(...${JSON.stringify(values)})`;
}

/** Returns the script that runs before the page's own and connects the bridge to the main process. */
export function transportScript(bridge: Pick<PageBridge, 'script' | 'values'>, origins: string[]): string {
  const places: Places = { origins, callPath: CALL_PATH, zoomPath: ZOOM_PATH, delivery: DELIVERY };
  const start = `(transport) => (${bridge.script})(transport, ...${JSON.stringify(bridge.values)})`;
  return `(${connectPage})(${start}, ${JSON.stringify(places)});`;
}

type Places = { origins: string[]; callPath: string; zoomPath: string; delivery: string };

/** Runs in the page, so it can't use anything defined outside it. */
function connectPage(start: (transport: PageTransport) => void, places: Places) {
  if (window !== window.top || !places.origins.includes(location.origin)) return;
  const send = window.fetch.bind(window);
  const listeners = new Map<string, Set<(payload?: string) => void>>();
  Object.defineProperty(window, Symbol.for(places.delivery), {
    value(channel: string, payload?: string) {
      for (const listener of [...(listeners.get(channel) ?? [])]) {
        queueMicrotask(() => listener(payload));
      }
    },
  });
  // The page can't open windows. Addresses are opened by the main process.
  Object.defineProperty(window, 'open', { value: () => null });
  start({
    async call(name, input) {
      const answer = await send(places.callPath + name, { method: 'POST', body: input ?? null });
      const text = await answer.text();
      if (!answer.ok) throw new Error(text);
      return text === '' ? undefined : text;
    },
    listen(channel, callback) {
      const listener = (payload?: string) => callback(payload);
      const known = listeners.get(channel) ?? new Set();
      listeners.set(channel, known.add(listener));
      return () => known.delete(listener);
    },
    setZoom(factor) {
      void send(places.zoomPath + factor, { method: 'POST' });
    },
  });
}
