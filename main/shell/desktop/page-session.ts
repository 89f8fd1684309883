import { type Session, session } from 'electron';
import { PAGE_HOST, type WindowOptions } from '../desktop-shell.ts';
import { isPageFrame, SCHEME } from './page-addresses.ts';

/** The schemes that the page may load from. `devtools:` is for the developer tools. */
const LOCAL = new Set([`${SCHEME}:`, 'data:', 'blob:', 'devtools:']);
const SPELLING = ['ru', 'en-US'];
/** An address to which the browser never connects. */
const NOWHERE = 'http://127.0.0.1:1/';

type Options = Pick<WindowOptions, 'storageDirectory' | 'pageFiles' | 'framePaths' | 'developmentOrigin'>;

/** Opens the window's browsing session, which has the program's files, no network and no permissions. */
export function openPageSession(options: Options): Session {
  const { storageDirectory, pageFiles, framePaths, developmentOrigin } = options;
  const pages = session.fromPath(storageDirectory, { cache: false });

  pages.setPermissionRequestHandler((_contents, _permission, answer) => answer(false));
  pages.setPermissionCheckHandler(() => false);
  pages.setDevicePermissionHandler(() => false);
  pages.on('will-download', (event) => event.preventDefault());
  pages.webRequest.onBeforeRequest(({ url }, answer) => {
    const { protocol, host } = new URL(url);
    // The development server also uses a WebSocket.
    const isDevelopment = developmentOrigin !== undefined && host === new URL(developmentOrigin).host;
    answer({ cancel: !LOCAL.has(protocol) && !isDevelopment });
  });
  // Prevents Electron from downloading missing dictionaries, which the rules above wouldn't stop.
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

/** Allows another window to be opened with the same storage. */
export function closePageSession(pages: Session): void {
  pages.protocol.unhandle(SCHEME);
}
