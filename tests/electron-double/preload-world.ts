import { readFileSync } from 'node:fs';
import { compileFunction, createContext, runInContext } from 'node:vm';
import type { DoubleFrame } from './frame.ts';
import { ShellEvents, strict } from './strict.ts';

/** Runs the preload script as Electron does for a sandboxed page: separate from the page, with only three modules. */
export function runPreload(path: string, frame: DoubleFrame): ShellEvents {
  const { contents } = frame;
  const messages = new ShellEvents('velmora:event');
  const electron = strict('electron, in a preload script,', {
    ipcRenderer: strict('ipcRenderer', {
      async invoke(channel: string, ...values: unknown[]) {
        return contents.receiveCall(frame, channel, values.map(clone));
      },
      send(channel: string, ...values: unknown[]) {
        // Copied before the delay, so a value that the script changes after sending still arrives
        // as it was.
        const copies = values.map(clone);
        setImmediate(() => contents.receive(frame, channel, copies));
      },
      sendSync: (channel: string, ...values: unknown[]) =>
        contents.receive(frame, channel, values.map(clone)),
      on: (channel: string, listener: () => void) => messages.on(channel, listener),
      off: (channel: string, listener: () => void) => messages.off(channel, listener),
    }),
    contextBridge: strict('contextBridge', {
      executeInMainWorld({ func, args = [] }: Electron.ExecutionScript) {
        // The function is rebuilt from its source text in the page's world, so it loses the
        // variables around it; whatever it needs must come through `args`.
        const copy = runInContext(`(${func})`, frame.world) as typeof func;
        return passOver(copy(...args.map((value) => passOver(value))));
      },
    } satisfies Partial<Electron.ContextBridge>),
  });
  const require = (name: string) => {
    if (name !== 'electron') throw new Error(`module not found: ${name}`);
    return electron;
  };
  const parsingContext = createContext({ console });
  const parameters = ['require', 'exports', 'module'];
  const preload = compileFunction(readFileSync(path, 'utf8'), parameters, { parsingContext, filename: path });
  preload(require, {}, { exports: {} });
  return messages;
}

const clone = (value: unknown) => structuredClone(value);

/** Passes a value between the page and the preload script: plain data is copied, functions are called through a wrapper. */
function passOver(value: unknown): unknown {
  // Arguments and result are converted too, so a function inside a result becomes a wrapper in its
  // turn.
  if (typeof value === 'function') return (...values: unknown[]) => passOver(value(...values.map(passOver)));
  if (typeof value === 'symbol') throw new TypeError('A symbol cannot pass the context bridge');
  if (typeof value !== 'object' || value === null) return value;
  if (isLike(value, 'Promise')) {
    return (value as Promise<unknown>).then(passOver, (reason) => Promise.reject(passOver(reason)));
  }
  if (isLike(value, 'Error')) return new Error((value as Error).message);
  if (Array.isArray(value)) return value.map(passOver);
  if (isLike(value, 'Object')) {
    return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, passOver(member)]));
  }
  throw new TypeError('Only plain data passes the context bridge');
}

/**
 * The page and the preload script have their own `Promise`, `Error` and `Object`, so `instanceof`
 * would fail between them. The tag works for both: a `Map` gives `[object Map]` and is refused.
 */
const isLike = (value: object, type: string) => Object.prototype.toString.call(value) === `[object ${type}]`;
