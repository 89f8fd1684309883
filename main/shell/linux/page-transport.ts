import type { PageBridge, PageTransport } from '../desktop-shell.ts';

/** Requests below this path are calls of the page; everything else asks for a file. */
export const CALL_PATH = '/call/';
export const ZOOM_PATH = '/zoom/';

/** Where the adapter finds the function that hands an event to the page. */
const DELIVERY = 'velmora.deliver';

/** An expression that hands an event to the page's listeners. */
export function deliveryExpression(channel: string, payload: unknown): string {
  const values = payload === undefined ? [channel] : [channel, JSON.stringify(payload)];
  return `globalThis[Symbol.for(${JSON.stringify(DELIVERY)})]?.(...${JSON.stringify(values)})`;
}

/** The script that runs before the page's own: it gives the script of the bridge its way to the main process. */
export function transportScript(bridge: Pick<PageBridge, 'script' | 'values'>, origins: string[]): string {
  const places: Places = { origins, callPath: CALL_PATH, zoomPath: ZOOM_PATH, delivery: DELIVERY };
  const start = `(transport) => (${bridge.script})(transport, ...${JSON.stringify(bridge.values)})`;
  return `(${connectPage})(${start}, ${JSON.stringify(places)});`;
}

type Places = { origins: string[]; callPath: string; zoomPath: string; delivery: string };

/** Runs in the page, so it uses nothing from outside itself. */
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
  // The page is one window; what it opens goes through the main process.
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
