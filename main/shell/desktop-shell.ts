/** Everything that only a desktop can do. Every call is asynchronous; an adapter keeps no policy of its own. */
/** The host under which the window shows the program's own page. */
export const PAGE_HOST = 'app';

export type DesktopShell = {
  readonly platform: 'linux' | 'windows' | 'macos';
  /** An installed build, not one that runs from its sources. */
  readonly isPackaged: boolean;
  /** Where this user's programs keep their data, each in a directory of its own. */
  dataRoot(): Promise<string>;
  /**
   * False when another running start holds the directory: that one has then been told to call `onSecondStart`.
   * A program that was killed holds nothing.
   */
  lockInstance(directory: string, onSecondStart: () => void): Promise<boolean>;
  openWindow(options: WindowOptions): Promise<DesktopWindow>;
  /** Fails where the desktop has no place for an icon. */
  createTray(options: TrayOptions): Promise<Tray>;
  /** The menu bar that the platform expects of every program. Does nothing where it expects none. */
  showStandardMenu(): Promise<void>;
  /** Notices and taskbar entries of one identity are grouped by the platform, where it groups them. */
  setIdentity(id: string): Promise<void>;
  /** Works without a window, even when the start has failed. */
  showError(title: string, text: string): Promise<void>;
  /** Calls back until the returned function is called. */
  on<Event extends keyof ShellEvents>(event: Event, listener: ShellEvents[Event]): () => void;
  /** Gives back everything the adapter holds. */
  close(): Promise<void>;

  readonly notices: Notices;
  readonly dialogs: FileDialogs;
  readonly clipboard: Clipboard;
  readonly secrets: SecretStore;
  readonly openAddress: OpenAddress;
  /** Asks a service on the web, through the proxy that the system names. Sends no cookies and keeps no answer. */
  readonly fetch: typeof fetch;
};

export type ShellEvents = {
  /** The user or the system asks the whole program to quit. */
  quit: () => void;
  /** The user's session ends; what is not saved within seconds is lost. */
  sessionEnd: () => void;
  /** The running program was asked for again, for example by a click in the Dock. */
  activate: () => void;
  /** The computer woke up from sleep. */
  resume: () => void;
};

/** Opens a web or mail address in the user's own program for it. */
export type OpenAddress = (address: string, options?: AddressOptions) => Promise<void>;
/** Who knows a secret address could act for the user, say finish a sign-in. No other user of the computer may see it. */
export type AddressOptions = { isSecret?: boolean };

export type Clipboard = { writeText(text: string): Promise<void> };

/** `onClick` is called once at most. */
export type Notice = { title: string; body: string; onClick: () => void };
export type Notices = {
  supported(): Promise<boolean>;
  show(notice: Notice): Promise<void>;
};

export type Tray = { remove(): Promise<void> };
export type TrayOptions = {
  icon: string;
  tooltip: string;
  onClick: () => void;
  menu: ({ label: string; onClick: () => void } | 'separator')[];
};

export type WindowOptions = {
  title: string;
  icon: string;
  size: { width: number; height: number };
  minimumSize: { width: number; height: number };
  /** Colour of the empty window before the page paints. */
  background: string;
  /** The platform's window buttons lie over the page, where it can do that. */
  overlayButtons?: { height: number; background: string; symbols: string };
  /** Keeps what the page stores for itself, such as the widths of its panes. */
  storageDirectory: string;
  /** Answers every request of the page. The page has no other network. */
  pageFiles: (request: PageRequest) => Promise<PageFile>;
  /**
   * The files that the page may show in frames, and nothing else. The page asks for them at hosts of its own choice,
   * `//frame-1.invalid` and so on. Each is drawn by a process of its own, so that nothing shown there can hold up or fill
   * the window's. One that takes very much memory is ended.
   */
  framePaths: readonly string[];
  /** The user's closing only hides the window. For a desktop on which something can bring it back. */
  hidesOnClose?: boolean;
  /** A development server that the page may be loaded from, beside its files. */
  developmentOrigin?: string | undefined;
  /** From now on the system does the opening, which takes a while: time for other work. */
  onOpening?: () => void;
  /** The window is gone for good. */
  onClosed: () => void;
};

export type PageRequest = { method: string; host: string; path: string };
export type PageFile = { status: number; headers: Record<string, string>; body: Buffer };

export type PageBridge = {
  /**
   * Runs in the page before its own scripts: the text of a function that is called with a `PageTransport` and `values`.
   * A shell that only runs scripts of its own has the same function built into them.
   */
  script: string;
  values: readonly unknown[];
  /** Answers a call that the page made through its transport. */
  onCall: (call: PageCall) => Promise<unknown>;
};

/**
 * What the page's script gets from the adapter to reach the main process. All of it exists in the page. Inputs, answers
 * and payloads are JSON text.
 */
export type PageTransport = {
  call(name: string, input?: string): Promise<string | undefined>;
  listen(channel: string, listener: (payload?: string) => void): () => void;
  /** 1 is the natural size. */
  setZoom(factor: number): void;
};

/** A call with the identity of its caller, as the adapter knows it, not as the page tells it. */
export type PageCall = { caller: PageFrame; name: string; input: unknown };
export type PageFrame = {
  /** Names the page that the frame belongs to. */
  page: string;
  isTopFrame: boolean;
  /** The address that the frame shows now; undefined when the frame is gone. */
  address: string | undefined;
};

export type DesktopWindow = {
  /** The page's top frame as it is now; undefined after the window closed. */
  page(): PageFrame | undefined;
  /** Loads the page, once, from a path of its files or the development server. Settles when it is loaded or the window closed. */
  load(target: { path: string } | { developmentAddress: string }, bridge: PageBridge): Promise<void>;
  /** Restores, shows and focuses the window. */
  reveal(): Promise<void>;
  /** Closes the window unless its page refuses to be left; false when it refuses. */
  close(): Promise<boolean>;
  /** Closes the window without asking its page. */
  destroy(): Promise<void>;
  send(channel: string, payload?: unknown): Promise<void>;
};

export type SecretStore = {
  /** Encrypts with a key that only this user's session can open. Fails when no such key can be had. */
  encrypt(content: Buffer): Promise<Buffer>;
  /** Fails with `CONTENT_UNREADABLE` when the bytes are damaged or their key is gone for good. */
  decrypt(sealed: Buffer): Promise<Buffer>;
  available(): Promise<boolean>;
  /** The service that keeps the key; "basic_text" when it would not really protect anything. */
  backend(): Promise<string>;
};

export type FileFilter = { name: string; extensions: string[] };
export type FileDialogs = {
  /** The chosen paths; empty when the user cancelled. */
  open(options: {
    title: string;
    filters?: FileFilter[];
    multiple?: boolean;
    directory?: boolean;
  }): Promise<string[]>;
  /** Undefined when the user cancelled. */
  save(options: { title: string; defaultName: string; filters?: FileFilter[] }): Promise<string | undefined>;
};
