import { net } from 'electron';

/**
 * Asks over the browser's connections, which know the system's proxy, its scripts for choosing one, and its certificates.
 * These belong to a session that no page uses: the window's has no network.
 *
 * A refused redirect fails as `redirect: 'error'` says, and so do an abort and a connection that breaks. Only the words
 * are the browser's own ("net::ERR_NAME_NOT_RESOLVED"); callers get the failure that `fetch` gives everywhere.
 */
export const systemFetch: typeof fetch = async (input, options) => {
  const request = new Request(input, options);
  try {
    // Without these it would keep cookies and answers, and send them.
    return await net.fetch(request, { credentials: 'omit', cache: 'no-store' });
  } catch (cause) {
    if (request.signal.aborted) throw request.signal.reason;
    throw new TypeError('fetch failed', { cause });
  }
};
