import { randomBytes } from 'node:crypto';
import { chmod, mkdir, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import { moveFolder } from '../../kit/files/held-files.ts';
import { missingProtection } from '../../kit/sealing/sealed-file.ts';
import type { SecretStore } from '../../shell/desktop-shell.ts';
import { archiveCorrupt, isDamagedDatabase } from './archive-error.ts';
import type { ArchivedRef } from './archive-keys.ts';
import { type ArchiveKeys, deriveKeys } from './archive-keys.ts';
import { type AskIndex, type IndexClient, startIndex } from './index/index-client.ts';
import { createLetters, type Letters } from './letters/letters.ts';

export type OpenArchive = {
  ask: AskIndex;
  keys: ArchiveKeys;
  letters: Letters;
  /** Returns for each message whether it is stored and its file exists. */
  areStored(refs: readonly ArchivedRef[]): Promise<boolean[]>;
  /** Names for new files that are already recorded in the index. */
  stagedBlobs: string[];
};

type Options = {
  directory: string;
  blobs: string;
  secrets: SecretStore;
  isDateOrdered: boolean;
  /** Called when the archive is no longer open, for any reason. */
  onLost: () => void;
  /** Called when the index is damaged and can't be used any longer. */
  onDamage: () => void;
};
const KEY_BYTES = 32;

/**
 * Opens the archive of a directory, or creates one. An unreadable archive is moved aside and kept: its key may be in
 * another keyring, and it may hold mail that no longer exists on any server.
 */
export async function openArchive(options: Options, isSecondTry = false): Promise<IndexClient & OpenArchive> {
  try {
    return await openStored(options);
  } catch (error) {
    if (!['ARCHIVE_CORRUPT', 'CONTENT_UNREADABLE'].includes(errorCode(error) ?? '')) throw error;
    // Try twice, because a network drive may have failed for a moment.
    if (!isSecondTry) return openArchive(options, true);
    await putAside(options.directory);
    return openStored(options);
  }
}

/**
 * Moves the unreadable archive aside. If there already is one, only the archive with more files is kept: when two
 * keyrings alternate, the other holds little but recent downloads.
 */
export async function putAside(directory: string): Promise<void> {
  const aside = asideOf(directory);
  const [files, filesAside] = await Promise.all([entriesOf(directory), entriesOf(aside)]);
  if (filesAside.length > files.length) return removeFolder(directory);
  await removeFolder(aside);
  await moveFolder(directory, aside);
}

export const removeAside = (directory: string) => removeFolder(asideOf(directory));

const removeFolder = (path: string) => rm(path, { recursive: true, force: true, maxRetries: 5 });

const asideOf = (directory: string) => `${directory}.damaged`;

async function openStored(options: Options): Promise<IndexClient & OpenArchive> {
  const { directory, blobs, secrets, isDateOrdered, onLost, onDamage } = options;
  if (await missingProtection(secrets)) {
    throw new UserError('Шифрование локального архива недоступно.', {
      code: 'ARCHIVE_ENCRYPTION_UNAVAILABLE',
    });
  }
  await mkdir(directory, { recursive: true, mode: 0o700 });
  let letters: Letters | undefined;
  const path = join(directory, 'archive.sqlite');
  // SQLite gives these files the mode of the database. If it was write-protected, they would stay so.
  await Promise.allSettled(['-wal', '-shm'].map((ending) => chmod(path + ending, 0o600)));
  const index = startIndex({ path, isDateOrdered }, () => {
    // Otherwise its thread would keep the program from exiting.
    letters?.close();
    onLost();
  });
  try {
    const wrapped = (await index.ask('wrappedKey')) ?? (await createKey(index.ask, blobs, secrets));
    const keys = await unwrapKeys(wrapped, secrets);
    await index.ask('unlock', keys);
    letters = createLetters({ directory: blobs, keys });
    const close = async () => {
      await letters?.close();
      await index.close();
    };
    const ask: AskIndex = (name, ...args) =>
      index.ask(name, ...args).catch((error) => {
        if (isDamagedDatabase(error)) onDamage();
        throw error;
      });
    const areStored = (refs: readonly ArchivedRef[]) => ask('areStored', blobs, refs);
    return { ask, areStored, close, keys, letters, stagedBlobs: [] };
  } catch (error) {
    await index.close().catch(() => {});
    throw error;
  }
}

/** Fails if there are message files already: their key is lost, and a new key must not be used beside them. */
async function createKey(ask: AskIndex, blobs: string, secrets: SecretStore): Promise<Uint8Array> {
  if ((await entriesOf(blobs)).length > 0) throw archiveCorrupt('В локальном архиве отсутствует ключ.');
  const masterKey = randomBytes(KEY_BYTES);
  try {
    return await ask('addWrappedKey', await secrets.encrypt(Buffer.from(masterKey.toString('base64'))));
  } finally {
    masterKey.fill(0);
  }
}

async function unwrapKeys(wrapped: Uint8Array, secrets: SecretStore): Promise<ArchiveKeys> {
  const text = (await secrets.decrypt(Buffer.from(wrapped))).toString();
  const masterKey = Buffer.from(text, 'base64');
  try {
    if (masterKey.length !== KEY_BYTES || masterKey.toString('base64') !== text) {
      throw archiveCorrupt('Не удалось открыть ключ локального архива.');
    }
    return deriveKeys(masterKey);
  } finally {
    masterKey.fill(0);
  }
}

async function entriesOf(directory: string): Promise<string[]> {
  try {
    return await readdir(directory, { recursive: true });
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  }
}
