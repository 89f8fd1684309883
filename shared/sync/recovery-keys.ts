import { UserError } from '../user-error.ts';

/** These texts must never change, because sealed data could no longer be opened. */
const ENVELOPE_PURPOSE = 'velmora-mail:recovery-key:v1';
const CODE_PURPOSE = 'velmora-mail:recovery-code:v1';
const NONCE_BYTES = 12;
const KEY_BYTES = 32;
/** 32 bytes in base64url. The last character holds only four bits, so it is one of sixteen. */
const DATA_KEY = /^[A-Za-z0-9_-]{42}[AEIMQUYcgkosw048]$/;
const ENVELOPE = /^rk1\.([A-Za-z0-9_-]{80})$/;

type Bytes = Uint8Array<ArrayBuffer>;

/** Returns whether a text is a data key, which encrypts everything on the sync service. */
export function validDataKey(value: unknown): value is string {
  return typeof value === 'string' && DATA_KEY.test(value);
}

/** Encrypts a data key with another key, bound to one e-mail address. */
export async function wrapRecoveryVaultKey(
  email: string,
  wrappingKey: string,
  dataKey: string,
): Promise<string> {
  const plaintext = keyBytes(dataKey);
  try {
    const nonce = crypto.getRandomValues(new Uint8Array(NONCE_BYTES));
    const key = await envelopeKey(wrappingKey);
    const sealed = await crypto.subtle.encrypt(envelopeCipher(email, nonce), key, plaintext);
    return `rk1.${toBase64Url(joined(nonce, new Uint8Array(sealed)))}`;
  } finally {
    plaintext.fill(0);
  }
}

export async function unwrapRecoveryVaultKey(
  email: string,
  wrappingKey: string,
  envelope: string,
): Promise<string> {
  const [, text] = ENVELOPE.exec(envelope) ?? [];
  if (text === undefined) throw new UserError('Некорректная копия ключа данных Velmora Sync.');
  const sealed = fromBase64Url(text);
  let opened: Bytes | undefined;
  try {
    const key = await envelopeKey(wrappingKey);
    const cipher = envelopeCipher(email, sealed.slice(0, NONCE_BYTES));
    opened = new Uint8Array(await crypto.subtle.decrypt(cipher, key, sealed.slice(NONCE_BYTES)));
    return toBase64Url(opened);
  } catch (cause) {
    throw new UserError('Не удалось открыть ключ данных Velmora Sync. Проверьте пароль.', { cause });
  } finally {
    sealed.fill(0);
    opened?.fill(0);
  }
}

/** Creates a code for the user to keep. It decrypts the data if the password is lost. */
export function createDataRecoveryCode(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(KEY_BYTES));
  try {
    return `vlr1.${toBase64Url(bytes)}`;
  } finally {
    bytes.fill(0);
  }
}

/** Derives the encryption key from the code, and a proof of knowing the code that reveals nothing about the key. */
export async function deriveDataRecoveryCode(
  email: string,
  code: string,
): Promise<{ wrappingKey: string; proof: string }> {
  const text = code.trim();
  if (!text.startsWith('vlr1.')) throw new UserError('Проверьте сохранённый код восстановления.');
  const bytes = keyBytes(text.slice('vlr1.'.length));
  try {
    const key = await crypto.subtle.importKey('raw', bytes, { name: 'HMAC', hash: 'SHA-256' }, false, [
      'sign',
    ]);
    const derive = async (purpose: string) => {
      const signed = await crypto.subtle.sign(
        'HMAC',
        key,
        utf8(JSON.stringify([CODE_PURPOSE, canonical(email), purpose])),
      );
      const derived = new Uint8Array(signed);
      const derivedText = toBase64Url(derived);
      derived.fill(0);
      return derivedText;
    };
    return { wrappingKey: await derive('wrapping-key'), proof: await derive('proof') };
  } finally {
    bytes.fill(0);
  }
}

async function envelopeKey(wrappingKey: string) {
  const bytes = keyBytes(wrappingKey);
  try {
    const material = await crypto.subtle.importKey('raw', bytes, 'HKDF', false, ['deriveKey']);
    const derivation = {
      name: 'HKDF',
      hash: 'SHA-256',
      salt: new Uint8Array(KEY_BYTES),
      info: utf8(ENVELOPE_PURPOSE),
    };
    return await crypto.subtle.deriveKey(derivation, material, { name: 'AES-GCM', length: 256 }, false, [
      'encrypt',
      'decrypt',
    ]);
  } finally {
    bytes.fill(0);
  }
}

const envelopeCipher = (email: string, iv: Bytes) => ({
  name: 'AES-GCM',
  iv,
  additionalData: utf8(JSON.stringify([ENVELOPE_PURPOSE, canonical(email)])),
});

function keyBytes(dataKey: string): Bytes {
  if (!validDataKey(dataKey)) throw new UserError('Некорректный ключ данных Velmora Sync.');
  return fromBase64Url(dataKey);
}

const canonical = (email: string) => email.trim().toLowerCase();
const utf8 = (text: string) => new TextEncoder().encode(text);

function joined(first: Bytes, second: Bytes): Bytes {
  const bytes = new Uint8Array(first.length + second.length);
  bytes.set(first);
  bytes.set(second, first.length);
  return bytes;
}

function fromBase64Url(text: string): Bytes {
  const base64 = text.replaceAll('-', '+').replaceAll('_', '/');
  return Uint8Array.from(atob(base64), (character) => character.charCodeAt(0));
}

function toBase64Url(bytes: Bytes): string {
  const base64 = btoa(String.fromCharCode(...bytes));
  return base64.replaceAll('+', '-').replaceAll('/', '_').replaceAll('=', '');
}
