import type { Protocol } from 'devtools-protocol';
import {
  PAGE_HOST,
  type PageBridge,
  type PageFile,
  type PageFrame,
  type WindowOptions,
} from '../desktop-shell.ts';
import { isFrameAddress } from '../frame-address.ts';
import type { DevToolsSession } from './devtools-pipe.ts';
import { CALL_PATH, ZOOM_PATH } from './page-transport.ts';

/**
 * The browser doesn't know the program's own scheme, so the page has a secure origin that doesn't exist, and all its
 * requests are answered here.
 */
const DOMAIN = 'velmora-mail.invalid';
export const pageAddress = (host: string, path: string) => `https://${host}.${DOMAIN}${path}`;

/** With this header the browser gives each host its own process. The page itself stays in the first one. */
const OWN_PROCESS = { 'Origin-Agent-Cluster': '?1' };

type Dependencies = Pick<WindowOptions, 'pageFiles' | 'framePaths' | 'developmentOrigin'> & {
  onCall: PageBridge['onCall'];
  session: DevToolsSession;
  frame: (id: string) => PageFrame;
  /** Returns whether the window may navigate to an address now. */
  isExpected: (address: string) => boolean;
  /** No page is served before this resolves. */
  isReady: Promise<unknown>;
  setZoom: (factor: number) => Promise<void>;
};

/** Answers the page's calls, serves its files and refuses all other requests. */
export async function answerPageRequests(dependencies: Dependencies): Promise<void> {
  const { session, pageFiles, framePaths, developmentOrigin } = dependencies;
  const { onCall, frame, isExpected, isReady, setZoom } = dependencies;

  async function answer({ requestId, request, resourceType, frameId }: Protocol.Fetch.RequestPausedEvent) {
    const address = new URL(request.url);
    if (resourceType === 'Document' && !frame(frameId).isTopFrame) return answerFrame(requestId, address);
    const isOwn = address.hostname.endsWith(`.${DOMAIN}`);
    const isDevelopment = address.origin === developmentOrigin;
    const isLeaving = resourceType === 'Document' && !isExpected(request.url);
    if (isLeaving || !(isOwn || isDevelopment)) return refuse(requestId);
    if (resourceType === 'Document') await isReady;
    if (request.method === 'POST' && address.pathname.startsWith(CALL_PATH)) {
      const name = decodeURIComponent(address.pathname.slice(CALL_PATH.length));
      return respond(requestId, await callAnswer(frame(frameId), name, request));
    }
    if (request.method === 'POST' && address.pathname.startsWith(ZOOM_PATH)) {
      if (frame(frameId).isTopFrame) await setZoom(Number(address.pathname.slice(ZOOM_PATH.length)));
      return respond(requestId, { status: 204, headers: {}, body: Buffer.alloc(0) });
    }
    if (isDevelopment) return session.send('Fetch.continueRequest', { requestId });
    const host = address.hostname.slice(0, -DOMAIN.length - 1);
    return respond(requestId, await pageFiles({ method: request.method, host, path: address.pathname }));
  }

  async function answerFrame(requestId: string, address: URL) {
    if (address.origin === developmentOrigin && framePaths.includes(address.pathname)) {
      return session.send('Fetch.continueRequest', { requestId });
    }
    if (!isFrameAddress(address, framePaths)) return refuse(requestId);
    const file = await pageFiles({ method: 'GET', host: PAGE_HOST, path: address.pathname });
    return respond(requestId, { ...file, headers: { ...file.headers, ...OWN_PROCESS } });
  }

  async function callAnswer(
    caller: PageFrame,
    name: string,
    request: Protocol.Network.Request,
  ): Promise<PageFile> {
    const headers = { 'Content-Type': 'application/json' };
    try {
      const value = await onCall({ caller, name, input: readInput(request) });
      return { status: 200, headers, body: Buffer.from(JSON.stringify(value) ?? '') };
    } catch (error) {
      return { status: 500, headers, body: Buffer.from(String(error)) };
    }
  }

  /** With "Aborted" the page stays as it is. Any other reason would show the browser's error page. */
  const refuse = (requestId: string) =>
    session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });

  function respond(requestId: string, { status, headers, body }: PageFile) {
    const responseHeaders = Object.entries(headers).map(([name, value]) => ({ name, value }));
    return session.fulfill({ requestId, responseCode: status, responseHeaders }, body);
  }

  session.on('Fetch.requestPaused', (event) => {
    // The frame or the whole window may close before the answer is ready.
    answer(event).catch(() => {});
  });
  await session.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
}

function readInput({ postDataEntries }: Protocol.Network.Request): unknown {
  const bytes = postDataEntries?.map((entry) => Buffer.from(entry.bytes ?? '', 'base64')) ?? [];
  const text = Buffer.concat(bytes).toString();
  return text === '' ? undefined : JSON.parse(text);
}
