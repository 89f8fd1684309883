import { randomBytes } from 'node:crypto';
import { access, chmod, constants, mkdir, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import { moveFolder } from '../../kit/held-files.ts';
import { missingProtection } from '../../kit/sealed-file.ts';
import type { SecretStore } from '../../shell/desktop-shell.ts';
import { archiveCorrupt, isDamagedDatabase, isReadOnly } from './archive-error.ts';
import { type ArchiveKeys, deriveKeys } from './archive-keys.ts';
import { type AskIndex, type IndexClient, startIndex } from './index/index-client.ts';
import { createLetters, type Letters } from './letters/letters.ts';
import type { ArchivedRef } from './mail-archive.ts';

export type OpenArchive = {
  ask: AskIndex;
  keys: ArchiveKeys;
  letters: Letters;
  /** Which of the messages are there with their files. */
  areStored(refs: readonly ArchivedRef[]): Promise<boolean[]>;
  /** Names for new files that the index knows already. */
  stagedBlobs: string[];
};

type Options = {
  directory: string;
  blobs: string;
  secrets: SecretStore;
  isDateOrdered: boolean;
  /** The archive is no longer open, whatever the reason. */
  onLost: () => void;
  /** The index can no longer be relied on, whatever is asked. */
  onDamage: () => void;
  /** The index was opened when it could only be read, and could now be written to. */
  onWritable: () => void;
};
const KEY_BYTES = 32;

/**
 * Opens the archive of a directory, or makes a new one where there is none. One that can't be read makes room for a new one,
 * but stays beside it: its key may only lie in another keyring, and it may have mail that no server has any more.
 */
export async function openArchive(options: Options, isSecondTry = false): Promise<IndexClient & OpenArchive> {
  try {
    return await openStored(options);
  } catch (error) {
    if (!['ARCHIVE_CORRUPT', 'CONTENT_UNREADABLE'].includes(errorCode(error) ?? '')) throw error;
    // A network drive may have failed for a moment only.
    if (!isSecondTry) return openArchive(options, true);
    await putAside(options.directory);
    return openStored(options);
  }
}

/** Of several only the fullest is kept. With two keyrings in turn the others hold little but what was downloaded since. */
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
  const { directory, blobs, secrets, isDateOrdered, onLost, onDamage, onWritable } = options;
  if (await missingProtection(secrets)) {
    throw new UserError('Шифрование локального архива недоступно.', {
      code: 'ARCHIVE_ENCRYPTION_UNAVAILABLE',
    });
  }
  await mkdir(directory, { recursive: true, mode: 0o700 });
  let letters: Letters | undefined;
  const path = join(directory, 'archive.sqlite');
  // The database gives these files its own mode. They would stay protected when it no longer is.
  await Promise.allSettled(['-wal', '-shm'].map((ending) => chmod(path + ending, 0o600)));
  const index = startIndex({ path, isDateOrdered }, () => {
    // Left alone, its thread would keep the program from ending.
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
      index.ask(name, ...args).catch(async (error) => {
        if (isDamagedDatabase(error)) onDamage();
        if (isReadOnly(error) && (await areWritable([directory, path]))) onWritable();
        throw error;
      });
    const areStored = (refs: readonly ArchivedRef[]) => ask('areStored', blobs, refs);
    return { ask, areStored, close, keys, letters, stagedBlobs: [] };
  } catch (error) {
    await index.close().catch(() => {});
    throw error;
  }
}

const areWritable = (paths: string[]) =>
  Promise.all(paths.map((path) => access(path, constants.W_OK))).then(
    () => true,
    () => false,
  );

/** Mail whose key is lost is never joined by mail under a new key. */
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
