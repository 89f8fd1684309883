import { createHmac, createSecretKey, type KeyObject } from 'node:crypto';
import { isUid, type MessageRef } from '../../../shared/mail/message.ts';
import { UserError } from '../../../shared/user-error.ts';

/** Identifies a stored message. A missing UIDVALIDITY equals an empty one. */
export type ArchivedRef = Pick<MessageRef, 'accountId' | 'folder' | 'uid'> & {
  uidValidity?: string | undefined;
};

/** Keeps names of accounts, folders and messages secret: only these keys can compute the stored ids. */
export type ArchiveKeys = {
  /** Computes ids. */
  index: KeyObject;
  /** Encrypts summaries, folder lists and other records. */
  metadata: KeyObject;
  /** Encrypts the messages themselves. */
  content: KeyObject;
};

/** The keys of one folder version, which is the folder under one UIDVALIDITY. */
type EpochKeys = {
  account: string;
  folder: string;
  epoch: string;
  /** A secret number added to each UID. Stored positions keep the order of UIDs without revealing them. */
  origin: number;
};
export type MessageKeys = EpochKeys & { id: string; uid: number; position: number };

export function deriveKeys(masterKey: Uint8Array): ArchiveKeys {
  const derive = (purpose: string) => derivedKey(masterKey, `velmora-mail/archive/${purpose}/v1`);
  return { index: derive('index'), metadata: derive('metadata'), content: derive('content') };
}

export function accountKey(keys: ArchiveKeys, accountId: string): string {
  return keyedId(keys, 'account', requireText(accountId, 'Некорректный почтовый аккаунт.'));
}

export function folderKey(keys: ArchiveKeys, accountId: string, path: string): string {
  return folderKeyIn(keys, accountKey(keys, accountId), path);
}

/** The folder version that was last asked for, by archive: successive calls mostly concern the same one. */
const lastVersions = new WeakMap<ArchiveKeys, { name: string; version: EpochKeys }>();

export function epochKeys(
  keys: ArchiveKeys,
  accountId: string,
  path: string,
  uidValidity: string | undefined,
): EpochKeys {
  const name = JSON.stringify([accountId, path, epochName(uidValidity)]);
  const last = lastVersions.get(keys);
  if (last?.name === name) return last.version;
  const account = accountKey(keys, accountId);
  const folder = folderKeyIn(keys, account, path);
  const epoch = keyedId(keys, 'epoch', folder, epochName(uidValidity));
  const version = { account, folder, epoch, origin: secretOffset(keys, 'position', epoch) };
  lastVersions.set(keys, { name, version });
  return version;
}

export function messageKeys(
  keys: ArchiveKeys,
  { accountId, folder, uidValidity, uid }: ArchivedRef,
): MessageKeys {
  const version = epochKeys(keys, accountId, folder, uidValidity);
  const id = keyedId(keys, 'message', version.epoch, requireUid(uid));
  return { ...version, id, uid, position: version.origin + uid };
}

/** Returns the secret number that is added to the dates of a folder version. */
export function dateOffset(keys: ArchiveKeys, epoch: string): number {
  return secretOffset(keys, 'date', epoch);
}

/** Returns the stored stand-in for one Message-ID of a conversation. */
export function threadToken(keys: ArchiveKeys, account: string, link: string): Uint8Array {
  return hmac(keys.index, JSON.stringify(['velmora-mail/archive/thread-link/v1', account, link]));
}

/** Returns the stored stand-in for an id that a letter has in all folders. */
export function lastingNumber(keys: ArchiveKeys, account: string, id: string): number {
  return hmac(keys.index, JSON.stringify(['velmora-mail/archive/lasting-id/v1', account, id])).readUIntBE(
    0,
    6,
  );
}

export function fileKey(keys: ArchiveKeys, blob: string): KeyObject {
  return derivedKey(keys.content, blob);
}

/** Returns a UIDVALIDITY as the archive stores it; empty when there is none. */
export function epochName(uidValidity: unknown): string {
  const name = String(uidValidity ?? '');
  if (!/^\d{0,20}$/.test(name)) throw new UserError('Некорректная версия почтовой папки.');
  return name;
}

export function requireUid(uid: unknown): number {
  if (!isUid(uid)) throw new UserError('Некорректный UID письма.');
  return uid;
}

function folderKeyIn(keys: ArchiveKeys, account: string, path: string): string {
  return keyedId(keys, 'folder', account, requireText(path, 'Некорректная почтовая папка.'));
}

function keyedId(keys: ArchiveKeys, kind: string, ...parts: (string | number)[]): string {
  return hmac(keys.index, JSON.stringify([`velmora-mail/archive/${kind}-id/v1`, ...parts])).toString('hex');
}

/** Returns a number below 2^48, so that adding a UID or a time gives a safe integer. */
function secretOffset(keys: ArchiveKeys, kind: string, epoch: string): number {
  return hmac(keys.index, `velmora-mail/archive/${kind}-offset/v1${epoch}`).readUIntBE(0, 6);
}

/** Returns a `KeyObject`: it is several times as fast as the raw bytes, and its memory is cleared after use. */
function derivedKey(key: KeyObject | Uint8Array, purpose: string): KeyObject {
  const bytes = hmac(key, purpose);
  try {
    return createSecretKey(bytes);
  } finally {
    bytes.fill(0);
  }
}

function hmac(key: KeyObject | Uint8Array, content: string): Buffer {
  return createHmac('sha256', key).update(content).digest();
}

function requireText(value: unknown, problem: string): string {
  if (typeof value !== 'string' || value === '' || value.includes('\0')) throw new UserError(problem);
  return value;
}
