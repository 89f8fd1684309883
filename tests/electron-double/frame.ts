/*
 * Imitates the frames of a page without a browser. `load` asks for permission, requests the
 * document and hands it to `show`, which reads the frame policy, the pictures and the inline
 * scripts from the HTML by regular expressions and runs the scripts in a fresh context. What those
 * scripts do through their globals, such as navigating or appending a frame, leads back to `load`.
 * Frames form a tree through `parent` and `frames`, and share the requests, storage and
 * permissions in `contents.pages`.
 */
import { type Context, createContext, runInContext } from 'node:vm';
import type { DoubleContents } from './web-contents.ts';

/** Higher than any real process id. */
const FIRST_PROCESS = 2 ** 23;
/** The process of each site; the browser draws every site in a separate one. */
const sites = new Map<string, number>();

type Element = { src?: string; srcdoc?: string; onload?: () => void; remove(): void };

/** A frame of a page with its document. Its scripts run in a context of their own. */
export class DoubleFrame {
  url = 'about:blank';
  detached = false;
  readonly frames: DoubleFrame[] = [];
  readonly parent: DoubleFrame | null;
  readonly contents: DoubleContents;
  /**
   * Replaced with each document, so nothing that earlier scripts defined carries over.
   */
  world: Context = createContext({});
  onbeforeunload: ((event: { preventDefault(): void }) => unknown) | null = null;

  constructor(contents: DoubleContents, parent: DoubleFrame | null = null) {
    this.contents = contents;
    this.parent = parent;
  }
  get framesInSubtree(): DoubleFrame[] {
    // The frame itself comes first, then each child followed by its own children.
    return [this, ...this.frames.flatMap((frame) => frame.framesInSubtree)];
  }
  get osProcessId(): number {
    const { protocol, host } = new URL(this.url);
    // An `about:` document has no site of its own and is drawn by its parent's process.
    if (protocol === 'about:' && this.parent) return this.parent.osProcessId;
    const site = `${protocol}//${host}`;
    // Numbers are given in the order in which sites are first asked for: 8388608 for the first,
    // 8388609 for the second. Frames of the same site share one.
    if (!sites.has(site)) sites.set(site, FIRST_PROCESS + sites.size);
    return sites.get(site) ?? 0;
  }
  isDestroyed() {
    return this.detached || this.contents.isDestroyed();
  }

  /** Loads a document for the page or for the program. */
  async load(url: string, isAskedByPage: boolean): Promise<void> {
    const isMainFrame = this.parent === null;
    const details = { url, isMainFrame, frame: this, initiator: this.parent ?? this, isSameDocument: false };
    // Navigation by the program itself raises no event. If a listener holds back one that the page
    // asked for, it ends before anything is requested.
    if (isAskedByPage && this.contents.ask('will-frame-navigate', details)) throw new Error('ERR_ABORTED');
    let html = '';
    // Such a document has no address to request, and the parent's frame policy is not consulted
    // for it.
    if (url !== 'about:srcdoc') {
      const response = await this.#request(url);
      html = await response.text();
    }
    // The frame may have been removed while the answer was on its way; its scripts must not run
    // then.
    if (this.isDestroyed()) return;
    this.show(url, html);
  }

  #request(url: string): Promise<Response> {
    if (this.parent && !this.parent.mayEmbed(url)) throw new Error('ERR_BLOCKED_BY_CSP');
    return this.contents.pages.request(url, this.parent ? 'subFrame' : 'mainFrame');
  }

  #pictures: string[] = [];
  async picturesLoaded(): Promise<void> {
    const addresses = this.#pictures.map((path) => new URL(path, this.url).href);
    // A refused picture counts as finished too, so one failure doesn't end the wait for the
    // others.
    await Promise.allSettled(addresses.map((address) => this.contents.pages.request(address, 'image')));
  }

  #embedded: string[] = ['*'];
  /** Returns whether the document's own policy allows a frame with this address. */
  mayEmbed(url: string): boolean {
    // For schemes that `URL` doesn't know, `origin` is the text `null`, so `'self'` is compared by
    // protocol and host instead.
    const { protocol, host, origin } = new URL(url);
    const own = new URL(this.url);
    return this.#embedded.some(
      (source) =>
        source === '*' ||
        source === protocol ||
        (source === "'self'" && protocol === own.protocol && host === own.host) ||
        source === origin,
    );
  }

  show(url: string, html: string): void {
    this.url = url;
    this.frames.length = 0;
    this.onbeforeunload = null;
    // The list ends at a semicolon or quotation mark: `frame-src 'self' https:;` yields `'self'`
    // and `https:`. A document without this rule may embed anything.
    this.#embedded = /frame-src ([^;"]*)/.exec(html)?.[1]?.trim().split(/\s+/) ?? ['*'];
    this.#pictures = [...html.matchAll(/<img src="(.*?)"/g)].map(([, path = '']) => path);
    this.world = createContext(this.#globals());
    // Run inside the context, so that `window` and `self` are the very object that the scripts
    // have as their global.
    runInContext('globalThis.window = globalThis.self = globalThis;', this.world);
    // Comes before the page's scripts, which may rely on what the preload provides. Embedded
    // frames get none.
    if (this.parent === null) this.contents.runPreload(this);
    for (const [, script = ''] of html.matchAll(/<script>(.*?)<\/script>/gs))
      runInContext(script, this.world);
  }

  #globals(): object {
    const { contents } = this;
    const { pages } = contents;
    // A page gets no error from a failed navigation, so a refusal is swallowed and the old
    // document stays.
    const navigate = (address: string) => {
      this.load(new URL(address, this.url).href, true).catch(() => {});
    };
    const { protocol, host } = new URL(this.url);
    // Put together by hand because `origin` would be `null` for a custom scheme, and different
    // hosts would then share one storage.
    const origin = `${protocol}//${host}`;
    const items = pages.storage.get(origin) ?? new Map<string, string>();
    pages.storage.set(origin, items);
    // The getters and setters below have a `this` of their own, so they reach the frame through
    // this name.
    const frame = this;
    return {
      console,
      URL,
      setTimeout,
      queueMicrotask,
      get location() {
        return { href: frame.url, reload: () => navigate(frame.url) };
      },
      set location(address) {
        navigate(String(address));
      },
      get innerWidth() {
        // A getter, so that it follows later changes: a width of 800 at zoom factor 2 gives 400.
        return contents.width / contents.getZoomFactor();
      },
      get onbeforeunload() {
        return frame.onbeforeunload;
      },
      set onbeforeunload(handler) {
        frame.onbeforeunload = handler;
      },
      parent: { postMessage: (data: unknown) => frame.parent?.hear(data) },
      set onmessage(listener: (event: { data: unknown }) => void) {
        frame.#onmessage = listener;
      },
      open: (address: string) => contents.openWindow(new URL(address, this.url).href),
      fetch: (address: string) => pages.request(new URL(address, this.url).href, 'xhr'),
      localStorage: {
        setItem: (name: string, value: string) => items.set(name, String(value)),
        getItem: (name: string) => items.get(name) ?? null,
      },
      navigator: {
        permissions: { query: async ({ name }: { name: string }) => ({ state: pages.permission(name) }) },
      },
      document: {
        createElement: () => ({ remove() {} }),
        body: { append: (element: Element) => this.#embed(element) },
      },
    };
  }
  #onmessage: ((event: { data: unknown }) => void) | undefined;
  hear(data: unknown) {
    // Copied at the time of sending, so the sender's later changes don't show. The listener is
    // looked up at delivery, and a message that finds none is lost.
    const copy = structuredClone(data);
    setImmediate(() => this.#onmessage?.({ data: copy }));
  }

  #embed(element: Element) {
    const frame = new DoubleFrame(this.contents, this);
    // Added before loading starts, so that whoever handles the navigation already finds the frame
    // in the tree.
    this.frames.push(frame);
    // Until now `remove` did nothing. Marking the frame as detached also stops a load that is
    // still under way.
    element.remove = () => {
      frame.detached = true;
      this.frames.splice(this.frames.indexOf(frame), 1);
    };
    // `srcdoc` takes precedence over `src`, and a relative `src` is resolved against the embedding
    // document.
    const address = element.srcdoc === undefined ? new URL(element.src ?? '', this.url).href : 'about:srcdoc';
    // A frame also fires `load` if its document was refused; it is then empty.
    frame
      .load(address, true)
      .catch(() => {})
      .then(() => element.onload?.());
  }
}
