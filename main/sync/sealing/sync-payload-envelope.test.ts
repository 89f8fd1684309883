import { expect, test } from 'vitest';
import { decryptSyncPayload, encryptSyncPayload } from './sync-payload-envelope.ts';

const passphrase = 'двенадцать букв';

test('an encrypted document can only be opened unchanged and with its passphrase', async () => {
  const document = { accounts: [], name: 'Анна' };
  const envelope = await encryptSyncPayload(document, passphrase);
  expect(Object.keys(envelope)).toEqual(['version', 'salt', 'iv', 'tag', 'ciphertext']);
  expect(await decryptSyncPayload(envelope, passphrase)).toEqual(document);

  const failure = { code: 'DECRYPT_FAILED' };
  await expect(decryptSyncPayload(envelope, 'другая длинная фраза')).rejects.toMatchObject(failure);
  const altered = { ...envelope, iv: Buffer.alloc(12).toString('base64') };
  await expect(decryptSyncPayload(altered, passphrase)).rejects.toMatchObject(failure);
  // Deriving a key takes a quarter of a second, and much longer on a busy machine.
});

test.each([
  { change: { version: '1' }, message: 'Неподдерживаемая версия хранилища' },
  { change: { salt: Buffer.alloc(15).toString('base64') }, message: 'Некорректное зашифрованное хранилище' },
  {
    change: { salt: Buffer.alloc(16).toString('base64url') },
    message: 'Некорректное зашифрованное хранилище',
  },
  { change: { salt: `${'A'.repeat(21)}B==` }, message: 'Некорректное зашифрованное хранилище' },
  { change: { ciphertext: '' }, message: 'Некорректное зашифрованное хранилище' },
])('a malformed encrypted document is refused before decryption: $change', async ({ change, message }) => {
  const bytes = (length: number) => Buffer.alloc(length).toString('base64');
  const envelope = {
    version: 1,
    salt: bytes(16),
    iv: bytes(12),
    tag: bytes(16),
    ciphertext: bytes(5),
    ...change,
  };
  await expect(decryptSyncPayload(envelope, passphrase)).rejects.toThrow(message);
});

test('a passphrase must have 12 to 1024 characters', async () => {
  for (const length of [11, 1025]) {
    const sealing = encryptSyncPayload({ accounts: [] }, 'a'.repeat(length));
    await expect(sealing).rejects.toMatchObject({ code: 'PASSPHRASE_INVALID' });
  }
});
