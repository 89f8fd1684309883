import { net } from 'electron';

/**
 * Sends requests through the browser, which knows the system's proxy settings and certificates. They use the default
 * session, not the window's, which has no network. Refused redirects, aborts and broken connections reject as with
 * `fetch`; only the browser's messages ("net::ERR_NAME_NOT_RESOLVED") are replaced by those of `fetch`.
 */
export const systemFetch: typeof fetch = async (input, options) => {
  try {
    // Passes the input on unchanged. A `Request` created here would be garbage-collected during the answer, together
    // with the caller's signal, and no deadline could then end an answer that stops half-way.
    return await net.fetch(input instanceof URL ? input.href : input, {
      ...options,
      // By default Electron would store and send cookies, and cache answers.
      credentials: 'omit',
      cache: 'no-store',
    });
  } catch (cause) {
    options?.signal?.throwIfAborted();
    throw new TypeError('fetch failed', { cause });
  }
};
