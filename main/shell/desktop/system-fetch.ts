import { net } from 'electron';

/**
 * Asks over the browser's connections, which know the system's proxy, its scripts for choosing one, and its certificates.
 * These belong to a session that no page uses: the window's has no network.
 *
 * A refused redirect fails as `redirect: 'error'` says, and so do an abort and a connection that breaks. Only the words
 * are the browser's own ("net::ERR_NAME_NOT_RESOLVED"); callers get the failure that `fetch` gives everywhere.
 */
export const systemFetch: typeof fetch = async (input, options) => {
  try {
    // Goes on as it came. A `Request` made here would be forgotten while the answer still arrives, and with it the caller's
    // signal: no deadline would end an answer that stops half-way.
    return await net.fetch(input instanceof URL ? input.href : input, {
      ...options,
      // Without these it would keep cookies and answers, and send them.
      credentials: 'omit',
      cache: 'no-store',
    });
  } catch (cause) {
    options?.signal?.throwIfAborted();
    throw new TypeError('fetch failed', { cause });
  }
};
