import { UserError } from '../user-error.ts';

export const maxCalendarEvents = 500;

/** Fixed for ever: every sealed calendar is bound to it. */
const PURPOSE = 'velmora-mail:shared-calendar:v1';
const NONCE_BYTES = 12;
const OVERHEAD_BYTES = 28;
const MAX_SEALED_BYTES = 4 * 1024 * 1024;
const MAX_PAYLOAD_LENGTH = 5_592_408;
/** A multiple of three, so that the pieces join without padding between them. */
const BASE64_CHUNK = 24_576;

export type CalendarCipher = {
  open(revision: unknown, payload: unknown): Promise<unknown[]>;
  seal(revision: number, events: readonly unknown[]): Promise<string>;
};

type Key = Awaited<ReturnType<typeof crypto.subtle.importKey>>;

/** Seals the events for one user and one revision: a payload opens as nothing else. */
export function createCalendarCipher(userId: string, vaultKey: string): CalendarCipher {
  let derived: Promise<Key> | undefined;
  const key = () => {
    derived ??= deriveKey(vaultKey);
    return derived;
  };
  const algorithm = (iv: Uint8Array<ArrayBuffer>, revision: number) => ({
    name: 'AES-GCM',
    iv,
    additionalData: new TextEncoder().encode(JSON.stringify([PURPOSE, userId, revision])),
  });

  return {
    async open(revision, payload) {
      if (revision === 0 && payload === null) return [];
      if (!isRevision(revision) || typeof payload !== 'string' || payload.length > MAX_PAYLOAD_LENGTH) {
        throw unreadable();
      }
      let plaintext: Uint8Array<ArrayBuffer> | undefined;
      try {
        const sealed = fromBase64(payload);
        if (sealed.length <= OVERHEAD_BYTES || sealed.length > MAX_SEALED_BYTES) throw unreadable();
        const nonce = sealed.slice(0, NONCE_BYTES);
        plaintext = new Uint8Array(
          await crypto.subtle.decrypt(algorithm(nonce, revision), await key(), sealed.subarray(NONCE_BYTES)),
        );
        const events: unknown = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(plaintext));
        if (!Array.isArray(events) || events.length > maxCalendarEvents) throw unreadable();
        return events;
      } catch (cause) {
        throw unreadable(cause);
      } finally {
        plaintext?.fill(0);
      }
    },
    async seal(revision, events) {
      if (!isRevision(revision) || !Array.isArray(events) || events.length > maxCalendarEvents) {
        throw unreadable();
      }
      const plaintext = new TextEncoder().encode(JSON.stringify(events));
      try {
        if (plaintext.length + OVERHEAD_BYTES > MAX_SEALED_BYTES) {
          throw new UserError('Данные календаря превышают допустимый размер.');
        }
        const nonce = crypto.getRandomValues(new Uint8Array(NONCE_BYTES));
        const sealed = await crypto.subtle.encrypt(algorithm(nonce, revision), await key(), plaintext);
        return toBase64([nonce, new Uint8Array(sealed)]);
      } finally {
        plaintext.fill(0);
      }
    },
  };
}

async function deriveKey(vaultKey: string): Promise<Key> {
  const bytes = fromBase64(vaultKey.replaceAll('-', '+').replaceAll('_', '/'));
  try {
    if (bytes.length !== 32) throw unreadable();
    const material = await crypto.subtle.importKey('raw', bytes, 'HKDF', false, ['deriveKey']);
    return await crypto.subtle.deriveKey(
      { name: 'HKDF', hash: 'SHA-256', salt: new Uint8Array(32), info: new TextEncoder().encode(PURPOSE) },
      material,
      { name: 'AES-GCM', length: 256 },
      false,
      ['encrypt', 'decrypt'],
    );
  } finally {
    bytes.fill(0);
  }
}

const isRevision = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) > 0;
const unreadable = (cause?: unknown) => new UserError('Не удалось открыть календарь.', { cause });

function fromBase64(text: string): Uint8Array<ArrayBuffer> {
  return Uint8Array.from(atob(text), (character) => character.charCodeAt(0));
}

function toBase64(parts: readonly Uint8Array[]): string {
  const bytes = new Uint8Array(parts.reduce((length, part) => length + part.length, 0));
  let length = 0;
  for (const part of parts) {
    bytes.set(part, length);
    length += part.length;
  }
  let text = '';
  for (let start = 0; start < bytes.length; start += BASE64_CHUNK) {
    text += btoa(String.fromCharCode(...bytes.subarray(start, start + BASE64_CHUNK)));
  }
  return text;
}
