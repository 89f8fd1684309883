/*
 * Keeps the handlers that the program registers on a session and uses them to answer its pages'
 * requests and permission questions. A request first goes to the listener, which may cancel it,
 * and then to the protocol handler if the scheme matches. Other web addresses are recorded in
 * `desktop.reached` and get a fixed page, without any network. Sessions are kept by path, so a
 * window opened later on the same path finds the same storage, zoom and handlers.
 */
import { isAbsolute } from 'node:path';
import { isRegistered } from './app.ts';
import { desktop, requireReady } from './desktop.ts';
import { ShellEvents, strict } from './strict.ts';

type CheckHandler = Parameters<Electron.Session['setPermissionCheckHandler']>[0];
type RequestHandler = Parameters<Electron.Session['setPermissionRequestHandler']>[0];
type RequestListener = (
  details: Electron.OnBeforeRequestListenerDetails,
  callback: (response: Electron.CallbackResponse) => void,
) => void;

/** The answer of any address outside the program, if the session lets the page go there. */
const OUTSIDE = '<title>Outside</title>';

export class DoubleSession extends ShellEvents {
  /** The pages' storage by origin, and the zoom of each host. Both outlive the window. */
  readonly storage = new Map<string, Map<string, string>>();
  readonly zoom = new Map<string, number>();
  #handler: ((request: Request) => Response | Promise<Response>) | undefined;
  #scheme = '';
  #listener: RequestListener | undefined;
  #check: CheckHandler = null;
  #asked: RequestHandler = null;

  constructor() {
    super('will-download');
  }
  readonly availableSpellCheckerLanguages = ['en-US', 'ru'];
  readonly protocol = strict('session.protocol', {
    handle: (scheme: string, handler: (request: Request) => Response | Promise<Response>) => {
      if (!isRegistered(scheme)) throw new Error(`${scheme} was not registered as a scheme of pages`);
      // There is one handler at a time, whatever its scheme; another can be set after `unhandle`.
      if (this.#handler) throw new Error('Failed to register protocol: it is already handled');
      this.#handler = handler;
      // Stored with the colon, because `URL.protocol` has it: `app` becomes `app:`.
      this.#scheme = `${scheme}:`;
    },
    unhandle: () => {
      if (!this.#handler) throw new Error('Failed to unhandle protocol: it is not handled');
      this.#handler = undefined;
    },
  } satisfies Partial<Electron.Protocol>);
  readonly webRequest = strict('session.webRequest', {
    onBeforeRequest: (listener: RequestListener) => {
      this.#listener = listener;
    },
  });

  setSpellCheckerLanguages(languages: string[]) {
    const unknown = languages.find((language) => !this.availableSpellCheckerLanguages.includes(language));
    if (unknown) throw new Error(`Invalid language code provided: "${unknown}" is not a valid language code`);
  }
  setSpellCheckerDictionaryDownloadURL(url: string) {
    if (!URL.canParse(url) || !url.endsWith('/')) throw new Error('The URL of the dictionaries is not valid');
  }
  setPermissionRequestHandler(handler: RequestHandler) {
    this.#asked = handler;
  }
  setPermissionCheckHandler(handler: CheckHandler) {
    this.#check = handler;
  }
  setDevicePermissionHandler() {}

  /** Without handlers, Electron grants every permission. Most are first checked and then requested. */
  permission(name: string): 'granted' | 'denied' {
    // Without a check handler the answer starts as granted.
    let isGranted = this.#check?.(null, name as 'unknown', '', {} as never) ?? true;
    const answer = (granted: boolean) => {
      // A request can raise a refusal to a grant but can't take a grant back: false, then true,
      // gives `granted`; true, then false, also stays `granted`.
      isGranted ||= granted;
    };
    // The result is read as soon as the handler returns, so an answer given later has no effect.
    if (this.#asked) this.#asked(null as never, name as 'unknown', answer, {} as never);
    else isGranted = true;
    return isGranted ? 'granted' : 'denied';
  }

  /** Makes one request for a page without following redirects. */
  async request(
    url: string,
    resourceType: 'mainFrame' | 'subFrame' | 'image' | 'xhr',
    method = 'GET',
  ): Promise<Response> {
    // The listener may answer later, and the request waits for it. An answer without `cancel`,
    // such as `{}`, lets the request continue.
    const { cancel = false } = await new Promise<Electron.CallbackResponse>((answer) => {
      if (!this.#listener) return answer({});
      this.#listener({ url, resourceType, method } as Electron.OnBeforeRequestListenerDetails, answer);
    });
    if (cancel) throw new Error('ERR_BLOCKED_BY_CLIENT');
    // Must come before the check for web addresses, which would refuse the program's own scheme.
    if (new URL(url).protocol === this.#scheme && this.#handler) {
      return this.#handler(new Request(url, { method }));
    }
    if (!/^https?:/.test(url)) throw new Error('ERR_UNKNOWN_URL_SCHEME');
    desktop.reached.push(url);
    return new Response(OUTSIDE);
  }
}

const sessions = new Map<string, DoubleSession>();

export const session = strict('session', {
  fromPath(path: string, _options?: Electron.FromPathOptions) {
    requireReady('session.fromPath');
    if (!isAbsolute(path)) throw new Error('The path of a session must be absolute');
    const known = sessions.get(path) ?? new DoubleSession();
    sessions.set(path, known);
    // The wrapper is new at each call, but the session behind it is shared, so compare its state
    // and not the returned objects.
    return strict('session', known);
  },
});
