import { EventEmitter } from 'node:events';

/** Properties that the language and test tools read from any object, for example to find out whether it is a promise. */
const ASKED_BY_THE_LANGUAGE = new Set(['then', 'toJSON', 'constructor', 'asymmetricMatch', 'nodeType']);

/** Wraps an object of the stand-in so that using an unknown property throws. */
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

/** An event emitter that accepts only the events that Electron has under these names. */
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
  /** Emits an event that listeners may prevent, and returns whether one did. */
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
