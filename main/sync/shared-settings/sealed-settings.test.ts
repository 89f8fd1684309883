import { expect, test } from 'vitest';
import { openSharedDocument, sealSharedDocument } from './sealed-settings.ts';

const owner = { userId: 'u', vaultKey: Buffer.alloc(32, 1).toString('base64url') };
const otherKey = Buffer.alloc(32, 2).toString('base64url');
/** Sealed by the first version; all clients must still open it. */
const payload = 'af1dJYp9OgziaL5CdTScDKh4xQuWwnNJnDTRPugxIXFNmW4XkEMSyxy3LYzSIStI4X0YarZLJ4OyYb8=';

test('a settings document can only be opened by its user, with its key and revision', async () => {
  expect(await openSharedDocument({ revision: 5, payload }, owner)).toEqual({
    appearance: { theme: 'dark' },
  });
  expect(await openSharedDocument({ revision: 0, payload: null }, owner)).toEqual({});
});

test.each<[string, unknown, object?]>([
  ['an older revision', { revision: 6, payload }],
  ['another user', { revision: 5, payload }, { userId: 'v' }],
  ['another key', { revision: 5, payload }, { vaultKey: otherKey }],
  ['no key', { revision: 5, payload }, { vaultKey: undefined }],
  ['a changed byte', { revision: 5, payload: payload.replace(/^./, (first) => (first === 'A' ? 'B' : 'A')) }],
  ['no padding', { revision: 5, payload: `${payload.replace(/=*$/, '')}` }],
  ['a revision without content', { revision: 5, payload: null }],
  ['content without a revision', { revision: 0, payload }],
  ['a half revision', { revision: 5.5, payload }],
  ['a list', { revision: 1, payload: await sealSharedDocument([] as never, owner, 1) }],
  ['nothing', undefined],
])('a reply with %s is refused', async (_, reply, more) => {
  await expect(openSharedDocument(reply, { ...owner, ...more })).rejects.toThrow(
    'Не удалось открыть настройки Velmora Mail из браузера.',
  );
});

test('a settings document above the size limit is refused', async () => {
  const document = (bytes: number) => ({ a: 'x'.repeat(bytes - '{"a":""}'.length) });
  expect(await sealSharedDocument(document(1_048_548), owner, 1)).toHaveLength(1_398_104);
  await expect(sealSharedDocument(document(1_048_549), owner, 1)).rejects.toThrow(
    'превышают допустимый размер',
  );
});
