/*
 * Plays the part of a window's web contents between the program and a simulated page. The program
 * registers handlers and listeners by channel; the preload bridge delivers the page's messages to
 * them through `receive` and `receiveCall`, and `send` goes the other way. Values are cloned on
 * the way back, so neither side shares objects with the other. Zoom is kept in the session, and
 * the frame in `main` is replaced after a crash.
 */
import { desktop } from './desktop.ts';
import { DoubleFrame } from './frame.ts';
import { runPreload } from './preload-world.ts';
import type { DoubleSession } from './session.ts';
import { ShellEvents, strict } from './strict.ts';

type Handler = (event: unknown, ...values: unknown[]) => unknown;
type OpenHandler = Parameters<Electron.WebContents['setWindowOpenHandler']>[0];
let count = 0;

/** The page in a window, as the program sees it. */
export class DoubleContents extends ShellEvents {
  readonly id = ++count;
  readonly pages: DoubleSession;
  readonly width: number;
  main = new DoubleFrame(this);
  /** Only a page that the user has used may prevent leaving it. */
  isUsed = false;
  #isDestroyed = false;
  readonly #preload: string;
  /**
   * Leads to the preload script that ran last; unset until one has run, and messages sent before
   * that are dropped.
   */
  #messages: ShellEvents | undefined;
  #openHandler: OpenHandler | undefined;
  readonly #handlers = new Map<string, Handler>();
  readonly #listeners = new Map<string, Handler>();

  constructor({ preload = '', session }: Electron.WebPreferences, width: number) {
    super(
      ...['will-frame-navigate', 'will-attach-webview', 'will-prevent-unload', 'dom-ready'],
      ...['did-finish-load', 'render-process-gone', 'context-menu', 'destroyed', 'preload-error'],
    );
    this.pages = session as unknown as DoubleSession;
    this.#preload = preload;
    this.width = width;
  }

  get mainFrame() {
    return strictFrame(this.main);
  }
  readonly ipc = strict('webContents.ipc', {
    handle: (channel: string, handler: Handler) => {
      if (this.#handlers.has(channel)) {
        throw new Error(`Attempted to register a second handler for '${channel}'`);
      }
      this.#handlers.set(channel, handler);
    },
    // Keeps one listener per channel: a second one replaces the first, whereas `handle` throws.
    on: (channel: string, listener: Handler) => void this.#listeners.set(channel, listener),
  });
  isDestroyed() {
    return this.#isDestroyed;
  }
  setWindowOpenHandler(handler: OpenHandler) {
    this.#openHandler = handler;
  }
  setWebRTCIPHandlingPolicy(_policy: string) {}
  setZoomFactor(factor: number) {
    // Written as a negation so that `NaN` is refused as well.
    if (!(factor > 0)) throw new Error("'zoomFactor' must be a double greater than 0.0");
    // Stored by host, so pages of the same host in this session share it. The factor is kept
    // within 0.25 and 5: 0.1 becomes 0.25, and 9 becomes 5.
    this.pages.zoom.set(new URL(this.main.url).host, Math.min(Math.max(factor, 0.25), 5));
  }
  getZoomFactor() {
    return this.pages.zoom.get(new URL(this.main.url).host) ?? 1;
  }
  replaceMisspelling(_word: string) {}

  async loadURL(url: string): Promise<void> {
    try {
      await this.main.load(url, false);
    } catch (error) {
      // The message of the error serves as its code: `ERR_BLOCKED_BY_CLIENT` gives
      // `ERR_BLOCKED_BY_CLIENT (-2) loading '…'`. The number is the same for every failure.
      const code = error instanceof Error ? error.message : '';
      throw Object.assign(new Error(`${code} (-2) loading '${url}'`), { code, url });
    }
    // If the window has closed meanwhile, this never returns, and the page sends no more events.
    if (this.#isDestroyed) await new Promise(() => {});
    this.emit('dom-ready');
    await this.main.picturesLoaded();
    this.emit('did-finish-load');
  }

  send(channel: string, ...values: unknown[]) {
    const copies = values.map((value) => structuredClone(value));
    // The emitter is looked up when the message is delivered, so a preload script that has run in
    // the meantime receives it.
    setImmediate(() => this.#messages?.emit(channel, {}, ...copies));
  }

  runPreload(frame: DoubleFrame) {
    try {
      this.#messages = runPreload(this.#preload, frame);
    } catch (error) {
      // Electron still shows the page, but without a bridge.
      this.emit('preload-error', {}, this.#preload, error);
    }
  }

  #eventFrom(frame: DoubleFrame) {
    return {
      type: 'frame',
      sender: this,
      /** Null if the frame no longer exists when this is read. */
      get senderFrame() {
        return frame.isDestroyed() ? null : strictFrame(frame);
      },
      returnValue: undefined as unknown,
    };
  }
  /** Receives a message from the page and returns the answer if the page waits for one. */
  receive(frame: DoubleFrame, channel: string, values: unknown[]): unknown {
    const event = this.#eventFrom(frame);
    this.#listeners.get(channel)?.(event, ...values);
    // Read right after the listener returns, so a listener must set `returnValue` synchronously;
    // otherwise the page gets undefined.
    return structuredClone(event.returnValue);
  }
  async receiveCall(frame: DoubleFrame, channel: string, values: unknown[]): Promise<unknown> {
    try {
      const handler = this.#handlers.get(channel);
      if (!handler) throw new Error(`No handler registered for '${channel}'`);
      // Cloned inside the `try`, so a result that can't be cloned reaches the page as a failed
      // call too.
      return structuredClone(await handler(this.#eventFrom(frame), ...values));
    } catch (error) {
      // The page gets the error as text, without its class or properties: `Error invoking remote
      // method 'x': Error: No handler registered for 'x'`.
      throw new Error(`Error invoking remote method '${channel}': ${error}`);
    }
  }

  openWindow(url: string): object | null {
    // Without a handler, windows are allowed. A permitted address is recorded, and the empty
    // object stands for the new window.
    const answer = this.#openHandler?.({ url } as Electron.HandlerDetails) ?? { action: 'allow' };
    if (answer.action === 'deny') return null;
    desktop.reached.push(url);
    return {};
  }

  /** Asks the page, which may refuse if the user has used it. */
  async mayBeLeft(): Promise<boolean> {
    let refuses = false;
    this.main.onbeforeunload?.({
      preventDefault() {
        refuses = true;
      },
    });
    // The event is emitted only if a used page refuses. A listener that prevents it overrides the
    // page, so the result is then true; without such a listener the page stays.
    return !(refuses && this.isUsed) || this.ask('will-prevent-unload');
  }
  /** Ends the page's process unexpectedly. */
  crash() {
    this.main.detached = true;
    // The new frame is in place before the event, so a listener that reads `mainFrame` or loads
    // again doesn't meet the crashed one.
    this.main = new DoubleFrame(this);
    this.emit('render-process-gone', {}, { reason: 'crashed', exitCode: 1 });
  }
  destroy() {
    // Set before the event, so that listeners see the contents as destroyed, and a load that is
    // still running stops at its check.
    this.#isDestroyed = true;
    this.emit('destroyed');
  }
}

/** The properties of a frame that the program may read. */
function strictFrame(frame: DoubleFrame): Electron.WebFrameMain {
  const seen = {
    isDestroyed: () => frame.isDestroyed(),
    get detached() {
      return frame.detached;
    },
    get url() {
      return frame.url;
    },
    get parent() {
      // Related frames are wrapped as well, so the program never gets a bare `DoubleFrame` from
      // here.
      return frame.parent && strictFrame(frame.parent);
    },
    get osProcessId() {
      return frame.osProcessId;
    },
    get framesInSubtree() {
      return frame.framesInSubtree.map(strictFrame);
    },
  } satisfies Partial<Electron.WebFrameMain>;
  // Once the frame is destroyed, reading `url` or `parent` throws, while `isDestroyed` still
  // answers.
  return strict('webFrameMain', seen as unknown as Electron.WebFrameMain, () => frame.isDestroyed());
}
