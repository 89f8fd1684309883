import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';
import { isSnap, withPipes } from './snap.ts';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;
type Listener = { sessionId: string | undefined; method: string; call: (params: never) => void };
type Pending = { resolve: (result: never) => void; reject: (error: Error) => void; method: string };

/** A connection to the browser itself or to one of its pages. */
export type DevToolsSession = {
  send<Method extends keyof Commands>(
    method: Method,
    ...params: Commands[Method]['paramsType']
  ): Promise<Commands[Method]['returnType']>;
  /** Answers a request of the page. The body may be large, so it is sent in pieces and never copied as a whole. */
  fulfill(
    answer: Omit<Commands['Fetch.fulfillRequest']['paramsType'][0], 'body'>,
    body: Buffer,
  ): Promise<void>;
  on<Event extends keyof Events>(event: Event, listener: (params: Events[Event][0]) => void): void;
  /** Resolves with the next matching event. */
  next<Event extends keyof Events>(
    event: Event,
    matches?: (params: Events[Event][0]) => boolean,
  ): Promise<Events[Event][0]>;
};

export type DevToolsPipe = {
  browser: DevToolsSession;
  session(id: string): DevToolsSession;
  process: ChildProcess;
  /** Resolves when the browser has ended. */
  ended: Promise<void>;
};

/**
 * Starts the browser and connects to it by the DevTools protocol. It uses a pipe, so no port is open. Libraries for
 * this protocol take half a second to load, which would double the program's start-up time.
 */
export function startBrowser(path: string, args: string[], env: NodeJS.ProcessEnv): DevToolsPipe {
  const [program = '', ...rest] = isSnap(path) ? withPipes([path, ...args]) : [path, ...args];
  // A process group of its own, so that Ctrl+C in the terminal ends the program and not the window.
  const process = spawn(program, rest, {
    env,
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    detached: true,
  });
  const requests = process.stdio[3] as Writable;
  const write = queueWrites(requests);
  const replies = process.stdio[4] as Readable;
  const pending = new Map<number, Pending>();
  const listeners = new Set<Listener>();
  let lastId = 0;
  let hasEnded = false;

  function receive(text: string) {
    const message = JSON.parse(text);
    if (message.id === undefined) {
      for (const listener of listeners) {
        if (listener.sessionId === message.sessionId && listener.method === message.method) {
          listener.call(message.params as never);
        }
      }
      return;
    }
    const call = pending.get(message.id);
    pending.delete(message.id);
    if (message.error) call?.reject(new Error(`${call.method}: ${message.error.message}`));
    else call?.resolve(message.result as never);
  }

  /** `toPieces` returns the message with the given id, in pieces. */
  function request<Result>(method: string, toPieces: (id: number) => Iterable<string>): Promise<Result> {
    return new Promise((resolve, reject) => {
      if (hasEnded) return reject(new Error(`${method}: the browser has ended`));
      lastId += 1;
      pending.set(lastId, { resolve, reject, method });
      write(toPieces(lastId));
    });
  }

  function session(sessionId?: string): DevToolsSession {
    return {
      send: (method, ...[params]) =>
        request(method, (id) => [`${JSON.stringify({ id, method, params, sessionId })}\0`]),
      fulfill(answer, body) {
        const method = 'Fetch.fulfillRequest';
        return request(method, (id) => {
          const message = JSON.stringify({ id, method, sessionId, params: { ...answer, body: '' } });
          return withBody(message, body);
        });
      },
      on(method, call) {
        listeners.add({ sessionId, method, call });
      },
      next(method, matches = () => true) {
        return new Promise((resolve) => {
          const listener: Listener = {
            sessionId,
            method,
            call(params) {
              if (!matches(params)) return;
              listeners.delete(listener);
              resolve(params);
            },
          };
          listeners.add(listener);
        });
      },
    };
  }

  const ended = new Promise<void>((resolve) => {
    const end = () => {
      hasEnded = true;
      // The pipes to a snap remain open until this end is closed.
      requests.destroy();
      for (const call of pending.values()) call.reject(new Error(`${call.method}: the browser has ended`));
      pending.clear();
      resolve();
    };
    process.once('exit', end);
    process.once('error', end);
  });
  splitAtZero(replies, receive);
  return { browser: session(), session, process, ended };
}

/** Must be a multiple of three, so that each piece becomes complete base64 characters. */
const PIECE_BYTES = 3 * 256 * 1024;

/** Inserts the body, as base64, between the last pair of quotes in the message. */
function* withBody(message: string, body: Buffer): Iterable<string> {
  const end = message.lastIndexOf('""') + 1;
  yield message.slice(0, end);
  for (let start = 0; start < body.length; start += PIECE_BYTES) {
    yield body.toString('base64', start, start + PIECE_BYTES);
  }
  yield `${message.slice(end)}\0`;
}

/** Writes the messages in order, as fast as the browser reads them. */
function queueWrites(stream: Writable) {
  let last: Promise<void> = Promise.resolve();
  // The browser has ended. Pending calls are rejected when its process exits.
  stream.on('error', () => {});
  return (pieces: Iterable<string>) => {
    last = last
      .then(async () => {
        for (const piece of pieces) {
          if (!stream.write(piece) && stream.writable) await once(stream, 'drain');
        }
      })
      .catch(() => {});
  };
}

/** Messages end with a zero byte and arrive in pieces, which are joined only once. */
function splitAtZero(stream: Readable, receive: (text: string) => void) {
  let pieces: Buffer[] = [];
  stream.on('data', (data: Buffer) => {
    let start = 0;
    for (let end = data.indexOf(0); end !== -1; end = data.indexOf(0, start)) {
      pieces.push(data.subarray(start, end));
      receive(Buffer.concat(pieces).toString());
      pieces = [];
      start = end + 1;
    }
    if (start < data.length) pieces.push(data.subarray(start));
  });
}
