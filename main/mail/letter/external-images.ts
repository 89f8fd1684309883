/*
 * Fetches a picture from an HTTPS address and returns it as a data address. The source passes the
 * address filter, the limit of simultaneous loads and the caller's host filter before its name is
 * resolved. The request then goes to the first address found, provided that all of them are
 * public, and the reply is checked by its headers before its body is read. One signal, made of the
 * time limit and the caller's own, ends the lookup and the request. Each created loader counts its
 * own running loads.
 */
import { Resolver } from 'node:dns/promises';
import type { IncomingMessage } from 'node:http';
import type { RequestOptions, request as sendRequest } from 'node:https';
import { BlockList, isIPv4, type LookupFunction } from 'node:net';
import { exactDomain } from '../../../shared/mail/external-images.ts';
import { boundedRaster, IMAGE_TYPES, MAX_IMAGE_BYTES } from '../../../shared/mail/raster-image.ts';

const MAX_ADDRESS_LENGTH = 2_048;
const MAX_LOADS = 8;
/**
 * Needs no flag for capitals, because the URL parser has already made the host name lower-case. A
 * bare `localhost` has no dot and doesn't match here.
 */
const PRIVATE_HOST = /\.(?:localhost|local|localdomain|lan|internal|test|invalid|example|onion|arpa)$/;

const NOT_PUBLIC = new BlockList();
for (const range of [
  '0.0.0.0/8',
  '10.0.0.0/8',
  '100.64.0.0/10',
  '127.0.0.0/8',
  '169.254.0.0/16',
  '172.16.0.0/12',
  '192.0.0.0/24',
  '192.0.2.0/24',
  '192.88.99.0/24',
  '192.168.0.0/16',
  '198.18.0.0/15',
  '198.51.100.0/24',
  '203.0.113.0/24',
  '224.0.0.0/3',
]) {
  const [network = '', prefix] = range.split('/');
  NOT_PUBLIC.addSubnet(network, Number(prefix));
}

/** The address of an external image without its fragment, or undefined if it must not be requested. */
export function safeExternalImageUrl(value: unknown): string | undefined {
  if (typeof value !== 'string' || value.length > MAX_ADDRESS_LENGTH) return undefined;
  // The URL parser drops line breaks and tabs and turns backslashes into slashes, so the address
  // requested would differ from the one written.
  if (!/^https:\/\//i.test(value) || /[\s\u0000-\u001f\u007f\\]/.test(value)) return undefined;
  const url = URL.parse(value);
  // The parser leaves `port` empty for 443, so `:443` passes while `:8443` is refused.
  if (!url || url.port || url.username || url.password) return undefined;
  if (exactDomain(url.hostname) === undefined || PRIVATE_HOST.test(url.hostname)) return undefined;
  url.hash = '';
  // Parsing can lengthen an address, as one Cyrillic letter in the path becomes six characters
  // like `%D1%8F`, so the limit is checked again.
  return url.href.length <= MAX_ADDRESS_LENGTH ? url.href : undefined;
}

type LoaderOptions = {
  /**
   * Must settle when the signal aborts, because the load waits for it and keeps its place until
   * then.
   */
  resolve?: (hostname: string, signal: AbortSignal) => Promise<string[]>;
  request?: typeof sendRequest;
  timeoutMs?: number;
  allowHostname?: (hostname: string) => boolean;
  /**
   * Single addresses, compared as exact text, not ranges.
   */
  blockedIPv4?: string[];
};
export type ExternalImageLoader = (
  source: string,
  options?: { signal?: AbortSignal },
) => Promise<string | null>;

/** Creates the only function that loads external images. It returns a data address, or null on any failure. */
export function createExternalImageLoader({
  resolve = resolveIPv4,
  request,
  timeoutMs = 6_000,
  allowHostname = () => true,
  blockedIPv4 = [],
}: LoaderOptions = {}): ExternalImageLoader {
  let loads = 0;
  // The check for IPv4 comes first, so an IPv6 address such as `::1` is refused without a look at
  // the list.
  const isPublic = (address: string) =>
    isIPv4(address) && !NOT_PUBLIC.check(address) && !blockedIPv4.includes(address);

  async function load(url: URL, signal: AbortSignal): Promise<string | null> {
    const addresses = await resolve(url.hostname, signal);
    const [address] = addresses;
    // `every` is true for an empty list, so a missing address is checked separately.
    if (address === undefined || !addresses.every(isPublic)) return null;
    // Loaded on demand, because the start doesn't need it.
    const send = request ?? (await import('node:https')).request;
    return readImage(await get(send, url, address, signal));
  }

  return async (source, { signal } = {}) => {
    const address = safeExternalImageUrl(source);
    // A load beyond the limit isn't queued but fails at once.
    if (address === undefined || loads >= MAX_LOADS) return null;
    const url = new URL(address);
    if (!allowHostname(url.hostname)) return null;
    const deadline = AbortSignal.timeout(timeoutMs);
    // Nothing is awaited between the check of the limit and this line, so simultaneous calls can't
    // pass it together.
    loads += 1;
    try {
      // Without `await`, a failure would escape the `catch`, and the count would fall while the
      // load is still running.
      return await load(url, signal ? AbortSignal.any([signal, deadline]) : deadline);
    } catch {
      return null;
    } finally {
      loads -= 1;
    }
  };
}

/** Uses only DNS, because a name in the local hosts file could lead into the local network. */
async function resolveIPv4(hostname: string, signal: AbortSignal): Promise<string[]> {
  // Each lookup has its own resolver, because `cancel` ends all queries of a resolver.
  const resolver = new Resolver({ timeout: 1_600, tries: 2 });
  const cancel = () => resolver.cancel();
  signal.addEventListener('abort', cancel, { once: true });
  try {
    return await resolver.resolve4(hostname);
  } finally {
    signal.removeEventListener('abort', cancel);
  }
}

/** Requests the image from the checked IP address, with the host name of the URL. */
function get(request: typeof sendRequest, url: URL, address: string, signal: AbortSignal) {
  // The name may resolve to another address by now, so the connection must use the checked one.
  const lookup: LookupFunction = (_hostname, options, answer) => {
    // Node expects a list if `all` is set, and a single address otherwise.
    if (options.all) answer(null, [{ address, family: 4 }]);
    else answer(null, address, 4);
  };
  // Without an agent each request opens its own connection, so none is reused that skipped this
  // lookup. The certificate is still checked against the host name of the URL.
  const options: RequestOptions = {
    agent: false,
    family: 4,
    lookup,
    minVersion: 'TLSv1.2',
    rejectUnauthorized: true,
    headers: { Accept: IMAGE_TYPES.join(', '), 'Accept-Encoding': 'identity' },
    signal,
  };
  return new Promise<IncomingMessage>((resolve, reject) => {
    const sent = request(url, options, (response) => {
      // Compares the real other end of the connection before anything of the reply is used.
      if (response.socket.remoteAddress === address) return resolve(response);
      response.destroy();
      reject(new Error('The picture came from another address than the checked one'));
    });
    // Covers failed connections and certificates as well as the abort by the signal.
    sent.on('error', reject);
    sent.end();
  });
}

async function readImage(response: IncomingMessage): Promise<string | null> {
  const {
    'content-type': contentType = '',
    'content-encoding': encoding,
    'content-length': length,
  } = response.headers;
  // `Image/PNG; a=b` becomes `image/png`.
  const type = contentType.split(';', 1)[0]?.trim().toLowerCase() ?? '';
  // A missing length is accepted, because chunked replies have none; the loop below counts their
  // bytes.
  const isAcceptable =
    response.statusCode === 200 &&
    (IMAGE_TYPES as readonly string[]).includes(type) &&
    (!encoding || encoding === 'identity') &&
    (length === undefined || (/^\d+$/.test(length) && Number(length) <= MAX_IMAGE_BYTES));
  if (!isAcceptable) {
    response.destroy();
    return null;
  }
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of response) {
    size += chunk.length;
    // Leaving the loop closes the connection.
    if (size > MAX_IMAGE_BYTES) return null;
    chunks.push(chunk);
  }
  const body = Buffer.concat(chunks, size);
  // The declared type is passed along with the bytes, so a PNG declared as `image/jpeg` is
  // refused.
  return boundedRaster(body, type, MAX_IMAGE_BYTES) ? `data:${type};base64,${body.toString('base64')}` : null;
}
