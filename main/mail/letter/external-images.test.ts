/*
 * Runs the picture loader against a local HTTPS server whose reply lies in one shared object,
 * reset before each test. The helper `loader` gives it a fixed list of addresses and a request
 * function that leads the connection to that server but reports a chosen remote address. So the
 * lookup, the certificate and the remote address can each be varied alone. Most tests change one
 * of these or the reply, then compare the result and the number of requests. The time limit and
 * the address filter are tested without the server.
 */
import https, { type RequestOptions } from 'node:https';
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { MAX_IMAGE_BYTES } from '../../../shared/mail/raster-image.ts';
import { trustedCertificate } from '../../../tests/mail-servers/certificate.ts';
import { serveLocally } from '../../../tests/serve-locally.ts';
import { createExternalImageLoader, safeExternalImageUrl } from './external-images.ts';

const PUBLIC = '93.184.215.14';
const ADDRESS = 'https://pictures.shop.com/banner.png';

/** The start of a PNG file, which is all that is read. */
function png({ width = 1, height = 1, size = 24 } = {}) {
  // The signature takes 8 bytes, the chunk length 4 and the chunk name 4, so width and height
  // follow at offsets 16 and 20. A larger `size` only adds zeros.
  const bytes = Buffer.alloc(size);
  bytes.write('\x89PNG\r\n\x1a\n\0\0\0\rIHDR', 'latin1');
  bytes.writeUInt32BE(width, 16);
  bytes.writeUInt32BE(height, 20);
  return bytes;
}

const PNG = { 'Content-Type': 'image/png' };
const answer = { status: 200, headers: PNG as Record<string, string>, body: png(), requests: 0 };
const server = https.createServer();
server.on('request', (_request, response) => {
  answer.requests += 1;
  response.writeHead(answer.status, answer.headers).end(answer.body);
});

/**
 * Known only after `beforeAll`, so the helper reads it when a request is sent.
 */
let port: number;

beforeAll(async () => {
  const { cert, key } = await trustedCertificate();
  server.setSecureContext({ cert, key });
  const service = await serveLocally(server);
  ({ port } = service);
  // Vitest calls the returned function after the tests, which stops the server.
  return service.close;
});
beforeEach(() => {
  // The request handler holds this object, so its fields are replaced and not the object itself.
  Object.assign(answer, { status: 200, headers: PNG, body: png(), requests: 0 });
});

/** Connects requests for the checked address to this test's server, and records their destination. */
function loader({ addresses = [PUBLIC], certificateName = 'localhost', from = PUBLIC } = {}) {
  const destinations = new Set<unknown>();
  const request = vi.fn((url: URL, options: RequestOptions, answered) => {
    // A lookup function has two forms of answer: one address, or a list if `all` is set. Both are
    // called here, because the connection below goes to the local server without it.
    options.lookup?.(url.hostname, {}, (_error, address) => destinations.add(address));
    options.lookup?.(url.hostname, { all: true }, (_error, found) => {
      for (const { address } of found as { address: string }[]) destinations.add(address);
    });
    // The certificate is checked against `servername`, so another name than the server's makes the
    // connection fail.
    const local = { ...options, port, servername: certificateName, lookup: undefined, host: '127.0.0.1' };
    return https.request(local, (response) => {
      // An own property hides the socket's getter. It must be set before `answered`, which
      // compares the address at once.
      Object.defineProperty(response.socket, 'remoteAddress', { value: from });
      answered(response);
    });
  });
  const load = createExternalImageLoader({
    resolve: async () => addresses,
    request: request as unknown as typeof https.request,
  });
  return { load, destinations };
}

test('a picture is loaded only from the checked address, even if the name resolves differently later', async () => {
  const { load, destinations } = loader();
  expect(await load(ADDRESS)).toBe(`data:image/png;base64,${png().toString('base64')}`);
  expect([...destinations]).toEqual([PUBLIC]);
  expect(await loader({ from: '127.0.0.1' }).load(ADDRESS)).toBeNull();
  expect(await loader({ certificateName: 'pictures.shop.com' }).load(ADDRESS)).toBeNull();
});

// One private address among public ones is enough for a refusal, and so is an empty list.
test.each([
  [['127.0.0.1']],
  [[PUBLIC, '10.1.2.3']],
  [['172.31.255.255']],
  [['169.254.169.254']],
  [['::1']],
  [[]],
])('a host that resolves to %j gets no request', async (addresses) => {
  expect(await loader({ addresses }).load(ADDRESS)).toBeNull();
  expect(answer.requests).toBe(0);
});

test.each([
  ['a redirect', { status: 302, headers: { ...PNG, Location: ADDRESS } }],
  ['another type than its bytes', { headers: { 'Content-Type': 'image/jpeg' } }],
  ['a drawing with scripts', { headers: { 'Content-Type': 'image/svg+xml' }, body: Buffer.from('<svg/>') }],
  ['compressed content', { headers: { ...PNG, 'Content-Encoding': 'gzip' } }],
  ['a byte too much', { body: png({ size: MAX_IMAGE_BYTES + 1 }) }],
  [
    'a byte too much in pieces',
    { headers: { ...PNG, 'Transfer-Encoding': 'chunked' }, body: png({ size: MAX_IMAGE_BYTES + 1 }) },
  ],
  ['a pixel too much', { body: png({ width: 8_000, height: 3_001 }) }],
])('%s is not accepted as a picture', async (_, changes) => {
  Object.assign(answer, changes);
  expect(await loader().load(ADDRESS)).toBeNull();
  // Exactly one request shows that the reply itself was refused and that the redirect wasn't
  // followed.
  expect(answer.requests).toBe(1);
});

test('a picture of the largest size is shown', async () => {
  answer.body = png({ width: 8_000, height: 3_000, size: MAX_IMAGE_BYTES });
  // The prefix `data:image/png;base64,` has 22 characters, and Base64 writes 4 for every 3 bytes
  // begun.
  expect(await loader().load(ADDRESS)).toHaveLength(22 + Math.ceil(MAX_IMAGE_BYTES / 3) * 4);
});

test('a server that never answers blocks other pictures only until the time limit', async () => {
  const resolve = vi.fn(
    (_name: string, signal: AbortSignal) =>
      new Promise<string[]>((_, reject) => signal.addEventListener('abort', reject)),
  );
  const load = createExternalImageLoader({ timeoutMs: 50, resolve });
  // Each call takes its place before it first waits, so these eight fill the limit and the ninth
  // gets null without a lookup.
  const waiting = Array.from({ length: 8 }, () => load(ADDRESS));
  expect(await load(ADDRESS)).toBeNull();
  expect(resolve).toHaveBeenCalledTimes(8);
  expect(await Promise.all(waiting)).toEqual(Array(8).fill(null));
  // The aborted loads have given their places back, so this call reaches the resolver again.
  await load(ADDRESS);
  expect(resolve).toHaveBeenCalledTimes(9);
});

test.each([
  ['HTTPS://Pictures.Shop.com:443/a?b=1#c', 'https://pictures.shop.com/a?b=1'],
  ['https://pictures.shop.com:8443/a', undefined],
  ['https://user@pictures.shop.com/a', undefined],
  ['https://93.184.215.14/a', undefined],
  ['https://0x7f.1/a', undefined],
  ['https://router.local/a', undefined],
  ['https://localhost/a', undefined],
  ['https://pictures.shop.com\\a', undefined],
  ['http://pictures.shop.com/a', undefined],
  ['//pictures.shop.com/a', undefined],
])('the picture address %s is used as %s', (address, safe) => {
  expect(safeExternalImageUrl(address)).toBe(safe);
});
