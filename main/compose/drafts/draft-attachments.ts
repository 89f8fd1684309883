import { randomBytes } from 'node:crypto';
import { readdir, rm } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { type DraftAttachmentRef, MAX_ATTACHMENT_BYTES } from '../../../shared/compose/draft.ts';
import { isRecord } from '../../../shared/records.ts';
import { matches } from '../../../shared/text.ts';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import { readWholeFile } from '../../kit/files/read-whole-file.ts';
import { replaceFile } from '../../kit/files/replace-file.ts';
import { openSealedBytes, SEAL_BYTES, sealBytes } from '../../kit/sealing/sealed-bytes.ts';
import { secretBytes } from '../../kit/sealing/secret-bytes.ts';
import { safeFilename } from '../../mail/letter/safe-filename.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import type { ProfileFollower } from '../../profile/profile-store.ts';

declare module '../../profile/profile-document.ts' {
  interface ProfileDocument {
    /** The key of the encrypted draft attachments, in base64. */
    draftAttachmentKey?: string;
  }
}

const KEY_BYTES = 32;
/** The limit for the attachments of all local drafts together. */
export const MAX_STORED_ATTACHMENTS_BYTES = 200 * 1024 * 1024;

function isAttachmentId(value: unknown): value is string {
  return matches(value, /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/);
}

export const isAttachmentSize = (size: unknown): size is number =>
  Number.isInteger(size) && Number(size) >= 0 && Number(size) <= MAX_ATTACHMENT_BYTES;

/** Returns the attachments of a draft that have a valid id and size. */
export function storedAttachments(draft: unknown): DraftAttachmentRef[] {
  const list = isRecord(draft) && Array.isArray(draft.attachments) ? draft.attachments : [];
  return list
    .filter((entry) => isRecord(entry) && isAttachmentId(entry.id) && isAttachmentSize(entry.size))
    .map(attachmentReference);
}

/** Returns the members of an attachment that a draft stores. */
export function attachmentReference({ id, filename, size, isLost }: DraftAttachmentRef): DraftAttachmentRef {
  return { id, filename: safeFilename(filename), size, ...(isLost === true && { isLost }) };
}

export function unreadableFile(cause?: unknown): UserError {
  const message = 'Не удалось открыть вложение черновика. Удалите его из письма и прикрепите заново.';
  return new UserError(message, { cause });
}

type Sized = readonly { size: number }[];
export const totalSize = (attachments: Sized) => attachments.reduce((total, { size }) => total + size, 0);

/**
 * Checks the size of all drafts of this computer. Drafts that move to the sync service don't count, because that has
 * its own limit.
 */
export function assertStoreBudget(
  drafts: readonly { attachments?: Sized; there?: unknown }[],
  message: string,
): void {
  const attachments = drafts.flatMap((draft) => (draft.there ? [] : (draft.attachments ?? [])));
  if (totalSize(attachments) > MAX_STORED_ATTACHMENTS_BYTES) throw new UserError(message);
}

export type DraftAttachmentStore = ReturnType<typeof createDraftAttachmentStore>;

/** Stores the content of draft attachments outside the profile, each in its own encrypted file. */
export function createDraftAttachmentStore(directory: string) {
  if (!isAbsolute(directory)) throw new UserError('Нужен абсолютный путь для вложений черновиков.');

  function pathOf(id: string): string {
    if (!isAttachmentId(id)) throw new UserError('Некорректное вложение черновика.');
    return join(directory, `${id}.enc`);
  }

  return {
    /** Runs within a change of the profile, which creates the key for the first attachment. */
    async write(profile: ProfileDocument, id: string, content: Buffer): Promise<void> {
      const path = pathOf(id);
      profile.draftAttachmentKey ??= randomBytes(KEY_BYTES).toString('base64');
      using key = attachmentKey(profile);
      await replaceFile(path, await sealBytes(content, key, id));
    },

    /** The caller clears the content after use. */
    async read(profile: ProfileDocument, { id, size }: DraftAttachmentRef): Promise<Buffer> {
      const path = pathOf(id);
      using key = attachmentKey(profile);
      try {
        return await openSealedBytes(await readWholeFile(path, size + SEAL_BYTES), key, id);
      } catch (cause) {
        throw unreadableFile(cause);
      }
    },

    async remove(ids: Iterable<string>): Promise<void> {
      await Promise.allSettled([...ids].map((id) => rm(pathOf(id), { force: true })));
    },

    /**
     * Deletes files that no letter of the profile uses, and the remains of interrupted writes. Leaves unknown files alone.
     */
    async prune(profile: ProfileDocument): Promise<void> {
      const used = usedAttachments(profile);
      const names = await readdir(directory).catch(() => []);
      const unused = names.filter((name) => {
        const [id = '', extension, writing, suffix] = name.split('.');
        if (!isAttachmentId(id) || extension !== 'enc') return false;
        return writing === undefined ? !used.has(id) : isAttachmentId(writing) && suffix === 'tmp';
      });
      await Promise.allSettled(unused.map((name) => rm(join(directory, name), { force: true })));
    },
  };
}

/** Throws if the key is damaged: then no attachment of the profile can be opened. */
export function attachmentKey({ draftAttachmentKey }: ProfileDocument): Buffer & Disposable {
  const key = secretBytes(Buffer.from(String(draftAttachmentKey ?? ''), 'base64'));
  if (key.length !== KEY_BYTES) throw new UserError('Не удалось открыть ключ вложений черновиков.');
  return key;
}

/** Returns whether the file exists but can't be read now, because another program locks it or too many are open. */
export function mayBeReadLater(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  return 'syscall' in error ? errorCode(error) !== 'ENOENT' : mayBeReadLater(error.cause);
}

/** Deletes the files of attachments that no letter uses after the last change. */
export function removeUnusedAttachments({ remove }: Pick<DraftAttachmentStore, 'remove'>): ProfileFollower {
  return (before, after) => remove(usedAttachments(before).difference(usedAttachments(after)));
}

/** Returns the ids used by drafts, recovery drafts and unfiled copies, including those of parked profiles. */
function usedAttachments(profile: ProfileDocument): Set<string> {
  const owners = [profile, ...Object.values(profile.savedSyncProfiles ?? {})];
  const letters = owners
    .flatMap((owner) => [owner?.drafts, owner?.draftRecovery, owner?.unfiledCopies])
    .flat();
  return new Set(letters.flatMap((letter) => storedAttachments(letter).map(({ id }) => id)));
}
