import type { PageTransport } from '../desktop-shell.ts';

/** Requests below this path are calls of the page; everything else asks for a file. */
export const CALL_PATH = '/call/';
export const ZOOM_PATH = '/zoom/';

/** Where the adapter finds the function that hands an event to the page. */
const DELIVERY = 'velmora.deliver';

/** An expression that hands an event to the page's listeners. */
export function deliveryExpression(channel: string, payload: unknown): string {
  const values = payload === undefined ? [channel] : [channel, payload];
  return `globalThis[Symbol.for(${JSON.stringify(DELIVERY)})]?.(...${JSON.stringify(values)})`;
}

/** The script that runs before the page's own: it gives `pageScript` its way to the main process. */
export function transportScript(pageScript: string, origins: string[]): string {
  const values: Values = { origins, callPath: CALL_PATH, zoomPath: ZOOM_PATH, delivery: DELIVERY };
  return `(${connectPage})(${pageScript}, ${JSON.stringify(values)});`;
}

type Values = { origins: string[]; callPath: string; zoomPath: string; delivery: string };

/** Runs in the page, so it uses nothing from outside itself. */
function connectPage(start: (transport: PageTransport) => void, values: Values) {
  if (window !== window.top || !values.origins.includes(location.origin)) return;
  const send = window.fetch.bind(window);
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  Object.defineProperty(window, Symbol.for(values.delivery), {
    value(channel: string, payload: unknown) {
      for (const listener of [...(listeners.get(channel) ?? [])]) {
        queueMicrotask(() => listener(payload));
      }
    },
  });
  // The page is one window; what it opens goes through the main process.
  Object.defineProperty(window, 'open', { value: () => null });
  start({
    async call(name, input) {
      const body = input === undefined ? null : JSON.stringify(input);
      const answer = await send(values.callPath + name, { method: 'POST', body });
      if (!answer.ok) throw new Error(await answer.text());
      const text = await answer.text();
      return text === '' ? undefined : JSON.parse(text);
    },
    listen(channel, callback) {
      const listener = (payload: unknown) => callback(payload);
      const known = listeners.get(channel) ?? new Set();
      listeners.set(channel, known.add(listener));
      return () => known.delete(listener);
    },
    setZoom(factor) {
      void send(values.zoomPath + factor, { method: 'POST' });
    },
  });
}
