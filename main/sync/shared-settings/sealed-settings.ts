import { createCipheriv, createDecipheriv, hkdfSync, randomBytes } from 'node:crypto';
import { isRecord, type JsonRecord } from '../../../shared/records.ts';
import { validDataKey } from '../../../shared/sync/recovery-keys.ts';
import { UserError } from '../../../shared/user-error.ts';
import { exactBase64 } from '../../kit/exact-base64.ts';
import { unreadableSettings } from '../settings/settings-conflict.ts';
import type { SyncSession } from '../sync-session.ts';

/** The settings and the address book as all clients of one user keep them, with members that only others know. */
export type WorkspaceDocument = JsonRecord;

/** The same in every client. What was sealed under it opens under nothing else. */
const PURPOSE = 'velmora-mail:workspace:v1';
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
const MAX_ENVELOPE_BYTES = 1_048_576;

type Owner = Pick<SyncSession, 'userId' | 'vaultKey'>;

/** Sealed for one user and for the one revision that it is written as: the service can't pass off an older one. */
export function sealWorkspace(document: WorkspaceDocument, owner: Owner, revision: number): string {
  const plaintext = Buffer.from(JSON.stringify(document));
  try {
    if (plaintext.length > MAX_ENVELOPE_BYTES - NONCE_BYTES - TAG_BYTES) {
      throw new UserError('Настройки Velmora Mail превышают допустимый размер.', { code: 'WORKSPACE_LIMIT' });
    }
    const nonce = randomBytes(NONCE_BYTES);
    return withKey(owner, (key) => {
      const cipher = createCipheriv('aes-256-gcm', key, nonce).setAAD(purposeOf(owner, revision));
      const sealed = [nonce, cipher.update(plaintext), cipher.final(), cipher.getAuthTag()];
      return Buffer.concat(sealed).toString('base64');
    });
  } finally {
    plaintext.fill(0);
  }
}

export function openWorkspace(reply: unknown, owner: Owner): WorkspaceDocument {
  const { revision, payload } = isRecord(reply) ? reply : {};
  if (!Number.isSafeInteger(revision) || Number(revision) < 0) throw unreadableSettings();
  if (revision === 0 && payload === null) return {};
  const sealed = exactBase64(payload, NONCE_BYTES + TAG_BYTES + 1, MAX_ENVELOPE_BYTES);
  if (revision === 0 || !sealed) throw unreadableSettings();
  let plaintext: Buffer | undefined;
  try {
    plaintext = withKey(owner, (key) => {
      const decipher = createDecipheriv('aes-256-gcm', key, sealed.subarray(0, NONCE_BYTES));
      decipher.setAAD(purposeOf(owner, Number(revision))).setAuthTag(sealed.subarray(-TAG_BYTES));
      const opened = decipher.update(sealed.subarray(NONCE_BYTES, -TAG_BYTES));
      decipher.final();
      return opened;
    });
    const document: unknown = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(plaintext));
    if (isRecord(document)) return document;
  } catch (cause) {
    throw unreadableSettings(cause);
  } finally {
    plaintext?.fill(0);
  }
  throw unreadableSettings();
}

function purposeOf({ userId }: Owner, revision: number): Buffer {
  return Buffer.from(JSON.stringify([PURPOSE, userId, revision]));
}

function withKey<Result>({ vaultKey }: Owner, use: (key: Uint8Array) => Result): Result {
  if (!validDataKey(vaultKey)) throw unreadableSettings();
  const dataKey = Buffer.from(vaultKey, 'base64url');
  const key = new Uint8Array(hkdfSync('sha256', dataKey, Buffer.alloc(KEY_BYTES), PURPOSE, KEY_BYTES));
  try {
    return use(key);
  } finally {
    dataKey.fill(0);
    key.fill(0);
  }
}
