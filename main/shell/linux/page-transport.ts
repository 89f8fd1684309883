import type { PageTransport } from '../desktop-shell.ts';

/** Requests below this path are calls of the page; everything else asks for a file. */
export const CALL_PATH = '/call/';
/** Names the file that a call hands over, in its address. */
export const FILE_PARAMETER = 'file';
export const ZOOM_PATH = '/zoom/';

/** Where the adapter finds the function that hands an event to the page. */
const DELIVERY = 'velmora.deliver';

/** Where the page keeps the files that it is handing over. */
const FILES = 'velmora.files';

/** An expression for a file that the page is handing over. */
export function fileExpression(id: string): string {
  return `globalThis[Symbol.for(${JSON.stringify(FILES)})].get(${JSON.stringify(id)})`;
}

/** An expression that hands an event to the page's listeners. */
export function deliveryExpression(channel: string, payload: unknown): string {
  const values = payload === undefined ? [channel] : [channel, payload];
  return `globalThis[Symbol.for(${JSON.stringify(DELIVERY)})]?.(...${JSON.stringify(values)})`;
}

/** The script that runs before the page's own: it gives `pageScript` its way to the main process. */
export function transportScript(pageScript: string, origins: string[]): string {
  const values: Values = {
    origins,
    callPath: CALL_PATH,
    fileParameter: FILE_PARAMETER,
    zoomPath: ZOOM_PATH,
    delivery: DELIVERY,
    files: FILES,
  };
  return `(${connectPage})(${pageScript}, ${JSON.stringify(values)});`;
}

type Values = Record<'callPath' | 'fileParameter' | 'zoomPath' | 'delivery' | 'files', string> & {
  origins: string[];
};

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
  const files = new Map<string, Blob>();
  Object.defineProperty(window, Symbol.for(values.files), { value: files });
  let lastFile = 0;

  async function callWith(address: string, input: unknown): Promise<unknown> {
    const body = input === undefined ? null : JSON.stringify(input);
    const answer = await send(address, { method: 'POST', body });
    if (!answer.ok) throw new Error(await answer.text());
    const text = await answer.text();
    return text === '' ? undefined : JSON.parse(text);
  }

  async function handOver(address: string, file: File): Promise<unknown> {
    const id = String(++lastFile);
    // Of a text the browser would hand on what it understands, not what is in the file.
    files.set(id, file.slice(0, file.size, 'application/octet-stream'));
    try {
      return await callWith(`${address}?${values.fileParameter}=${id}`, { name: file.name, size: file.size });
    } finally {
      files.delete(id);
    }
  }

  // The page is one window; what it opens goes through the main process.
  Object.defineProperty(window, 'open', { value: () => null });
  start({
    call(name, input) {
      const address = values.callPath + name;
      return input instanceof File ? handOver(address, input) : callWith(address, input);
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
