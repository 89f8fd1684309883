import { type Session, session } from 'electron';
import { PAGE_HOST, type WindowOptions } from '../desktop-shell.ts';
import { isPageFrame, SCHEME } from './page-addresses.ts';

/** What the page may ask for beside the program's files; the last is the shell's own view into the page. */
const LOCAL = new Set([`${SCHEME}:`, 'data:', 'blob:', 'devtools:']);
const SPELLING = ['ru', 'en-US'];
/** The browser never connects to this port. */
const NOWHERE = 'http://127.0.0.1:1/';

type Options = Pick<WindowOptions, 'storageDirectory' | 'pageFiles' | 'framePaths' | 'developmentOrigin'>;

/** The browsing session of the window: it has the program's files, no network and no permissions. */
export function openPageSession(options: Options): Session {
  const { storageDirectory, pageFiles, framePaths, developmentOrigin } = options;
  const pages = session.fromPath(storageDirectory, { cache: false });

  pages.setPermissionRequestHandler((_contents, _permission, answer) => answer(false));
  pages.setPermissionCheckHandler(() => false);
  pages.setDevicePermissionHandler(() => false);
  pages.on('will-download', (event) => event.preventDefault());
  pages.webRequest.onBeforeRequest(({ url }, answer) => {
    const { protocol, host } = new URL(url);
    // The development server also speaks to its page over a socket.
    const isDevelopment = developmentOrigin !== undefined && host === new URL(developmentOrigin).host;
    answer({ cancel: !LOCAL.has(protocol) && !isDevelopment });
  });
  // The shell would fetch what the system has no dictionary for from its maker, past the rules above.
  pages.setSpellCheckerDictionaryDownloadURL(NOWHERE);
  pages.setSpellCheckerLanguages(
    SPELLING.filter((language) => pages.availableSpellCheckerLanguages.includes(language)),
  );

  async function serve({ method, url }: Request): Promise<Response> {
    const { host, pathname: path } = new URL(url);
    const file = await pageFiles({ method, host: isPageFrame(url, framePaths) ? PAGE_HOST : host, path });
    return new Response(new Uint8Array(file.body), file);
  }
  pages.protocol.handle(SCHEME, serve);
  return pages;
}

/** Afterwards a new window can be opened with the same storage. */
export function closePageSession(pages: Session): void {
  pages.protocol.unhandle(SCHEME);
}
