import { EventEmitter } from 'node:events';

/** What every program may ask of any object without calling it, such as whether it can be awaited. */
const ASKED_BY_THE_LANGUAGE = new Set(['then', 'toJSON', 'constructor', 'asymmetricMatch', 'nodeType']);

/** An object of the shell that fails loudly when it is asked for something it doesn't have here. */
export function strict<T extends object>(name: string, target: T, isGone: () => boolean = () => false): T {
  return new Proxy(target, {
    get(_, property) {
      if (typeof property === 'symbol') return Reflect.get(target, property, target);
      if (isGone() && !WORKS_WHEN_GONE.has(property)) throw new TypeError('Object has been destroyed');
      if (!(property in target) && !ASKED_BY_THE_LANGUAGE.has(property)) {
        throw new Error(`The double of the shell doesn't know ${name}.${property}`);
      }
      const value = Reflect.get(target, property, target);
      return typeof value === 'function' && property !== 'constructor' ? value.bind(target) : value;
    },
    set(_, property) {
      throw new Error(`The double of the shell doesn't let ${name}.${String(property)} be set`);
    },
  });
}
const WORKS_WHEN_GONE = new Set(['isDestroyed', 'on', 'once', 'off', 'emit', 'id']);

/** Tells only of events that the shell has under these names. */
export class ShellEvents extends EventEmitter {
  readonly #known: readonly string[];
  constructor(...known: string[]) {
    super();
    this.#known = known;
  }
  override on(event: string, listener: (...values: never[]) => void): this {
    if (!this.#known.includes(event)) throw new Error(`The double of the shell has no event "${event}"`);
    return super.on(event, listener as (...values: unknown[]) => void);
  }
  override once(event: string, listener: (...values: never[]) => void): this {
    if (!this.#known.includes(event)) throw new Error(`The double of the shell has no event "${event}"`);
    return super.once(event, listener as (...values: unknown[]) => void);
  }
  /** Tells of something that a listener may prevent. True when one did. */
  ask(event: string, details: object = {}, ...values: unknown[]): boolean {
    const question = preventable(details);
    this.emit(event, question, ...values);
    return question.defaultPrevented;
  }
}

function preventable<Details extends object>(details: Details) {
  let isPrevented = false;
  return Object.defineProperties(details, {
    preventDefault: {
      value() {
        isPrevented = true;
      },
    },
    defaultPrevented: { get: () => isPrevented },
  }) as Electron.Event<Details>;
}
