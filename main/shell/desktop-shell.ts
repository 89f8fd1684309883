import type { SecretStore } from '../kit/sealing/secret-store.ts';

export type { SecretStore };

export const PAGE_HOST = 'app';

/**
 * Everything that depends on the desktop. All calls are asynchronous. The adapters behind it contain no rules, such as what
 * happens when the window closes.
 */
export type DesktopShell = {
  readonly platform: 'linux' | 'windows' | 'macos';
  /** True for an installed build, false when the program runs from its sources. */
  readonly isPackaged: boolean;
  /** The directory for the data of all of the user's programs. */
  dataRoot(): Promise<string>;
  /**
   * Returns false if another running instance holds the directory; that instance's `onSecondStart` is then called. A
   * killed program holds no lock.
   */
  lockInstance(directory: string, onSecondStart: () => void): Promise<boolean>;
  openWindow(options: WindowOptions): Promise<DesktopWindow>;
  /** Rejects if the desktop has no place for tray icons. */
  createTray(options: TrayOptions): Promise<Tray>;
  /** Shows the menu bar that macOS expects of every program. Does nothing on other platforms. */
  showStandardMenu(): Promise<void>;
  /** Sets the id by which the platform groups notices and taskbar entries. */
  setIdentity(id: string): Promise<void>;
  /** Also works without a window, for example after a failed start. */
  showError(title: string, text: string): Promise<void>;
  /** Returns a function that removes the listener. */
  on<Event extends keyof ShellEvents>(event: Event, listener: ShellEvents[Event]): () => void;
  /** Releases everything that the adapter holds. */
  close(): Promise<void>;

  readonly notices: Notices;
  readonly dialogs: FileDialogs;
  readonly clipboard: Clipboard;
  readonly secrets: SecretStore;
  readonly openAddress: OpenAddress;
  /** Sends requests through the system's proxy, without cookies and without a cache. */
  readonly fetch: typeof fetch;
};

export type ShellEvents = {
  /** The user or the system asks the program to quit. */
  quit: () => void;
  /** The user's session ends. Changes that aren't saved within seconds are lost. */
  sessionEnd: () => void;
  /** The user wants to see the running program, for example after a click in the Dock or on a notice. */
  activate: () => void;
  /** The computer woke up from sleep. */
  resume: () => void;
};

/** Opens a web or mail address in the user's default program. */
export type OpenAddress = (address: string, options?: AddressOptions) => Promise<void>;
/**
 * Set `isSecret` if the address allows acting for the user, such as finishing a sign-in. Other users of the computer
 * then can't read it.
 */
export type AddressOptions = { isSecret?: boolean };

export type Clipboard = { writeText(text: string): Promise<void> };

/** `onClick` is called at most once. */
type Notice = { title: string; body: string; onClick: () => void };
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
  /** The colour of the empty window before the page is drawn. */
  background: string;
  /** Draws the platform's window buttons over the page, if the platform can. */
  overlayButtons?: { height: number; background: string; symbols: string };
  /** The directory for the page's own storage, such as the widths of its panes. */
  storageDirectory: string;
  /** Answers all requests of the page, which has no other network. */
  pageFiles: (request: PageRequest) => Promise<PageFile>;
  /**
   * The only files that the page may show in frames. It requests them from hosts of its own choice, such as
   * `//frame-1.invalid`. Each host gets a process of its own, so that its content can't block the window or use up
   * its memory. A process that takes too much memory is ended.
   */
  framePaths: readonly string[];
  /** Closing only hides the window. Used if a tray icon or the Dock can bring it back. */
  hidesOnClose?: boolean;
  /** A development server from which the page may also be loaded. */
  developmentOrigin?: string | undefined;
  /** Called when the system starts to open the window, which leaves time for other work. */
  onOpening?: () => void;
  /** Called after the window has closed for good. */
  onClosed: () => void;
};

export type PageRequest = { method: string; host: string; path: string };
export type PageFile = { status: number; headers: Record<string, string>; body: Buffer };

export type PageBridge = {
  /**
   * The text of a function that runs in the page before its own scripts and is called with a `PageTransport` and
   * `values`. Electron's preload script has the same function built in.
   */
  script: string;
  values: readonly unknown[];
  /** Answers a call of the page. */
  onCall: (call: PageCall) => Promise<unknown>;
};

/** The functions with which the page's script reaches the main process. Inputs, answers and payloads are JSON text. */
export type PageTransport = {
  call(name: string, input?: string): Promise<string | undefined>;
  listen(channel: string, listener: (payload?: string) => void): () => void;
  /** 1 is the normal size. */
  setZoom(factor: number): void;
};

/** A call with its caller as the adapter identifies it, independent of what the page says. */
export type PageCall = { caller: PageFrame; name: string; input: unknown };
export type PageFrame = {
  /** The id of the page that contains the frame. */
  page: string;
  isTopFrame: boolean;
  /** The frame's present address; undefined if the frame has gone. */
  address: string | undefined;
};

export type DesktopWindow = {
  /** The page's top frame; undefined after the window has closed. */
  page(): PageFrame | undefined;
  /** Loads the page. May be called once. Resolves when the page is loaded or the window has closed. */
  load(target: { path: string } | { developmentAddress: string }, bridge: PageBridge): Promise<void>;
  /** Restores, shows and focuses the window. */
  reveal(): Promise<void>;
  /** Closes the window. Returns false if the page refuses. */
  close(): Promise<boolean>;
  /** Closes the window even if the page refuses. */
  destroy(): Promise<void>;
  send(channel: string, payload?: unknown): Promise<void>;
};

export type FileFilter = { name: string; extensions: string[] };
export type FileDialogs = {
  /** Returns the chosen paths; empty if the user cancelled. */
  open(options: {
    title: string;
    filters?: FileFilter[];
    multiple?: boolean;
    directory?: boolean;
  }): Promise<string[]>;
  /** Returns undefined if the user cancelled. */
  save(options: { title: string; defaultName: string; filters?: FileFilter[] }): Promise<string | undefined>;
};
