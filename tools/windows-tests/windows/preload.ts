import { Socket } from 'node:net';
import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite';

// Loaded first under wine. Adds features that this older Node and wine lack; nothing here is about Windows itself.

/** The program's own Node caches the statements of tagged templates itself. */
DatabaseSync.prototype.createTagStore = function createTagStore(this: DatabaseSync) {
  const statements = new Map<string, StatementSync>();
  const tag =
    (method: 'get' | 'all' | 'run' | 'iterate') =>
    (texts: TemplateStringsArray, ...values: SQLInputValue[]) => {
      const text = texts.join('?');
      const statement = statements.get(text) ?? this.prepare(text);
      statements.set(text, statement);
      return statement[method](...values);
    };
  const store = { get: tag('get'), all: tag('all'), run: tag('run'), iterate: tag('iterate') };
  return store as ReturnType<DatabaseSync['createTagStore']>;
};

/** Under wine a socket never connects if keep-alive is set before, as `fetch` does. */
const setKeepAlive = Socket.prototype.setKeepAlive;
Socket.prototype.setKeepAlive = function keepAliveOnceConnected(this: Socket, ...values: unknown[]) {
  const set = () => Reflect.apply(setKeepAlive, this, values);
  return this.connecting ? this.once('connect', set) : set();
};
