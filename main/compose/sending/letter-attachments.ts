import { randomUUID } from 'node:crypto';
import { stat } from 'node:fs/promises';
import { basename } from 'node:path';
import {
  type DraftAttachmentRef,
  type DraftInput,
  MAX_ATTACHMENT_BYTES,
  MAX_ATTACHMENTS,
} from '../../../shared/compose/draft.ts';
import { UserError } from '../../../shared/user-error.ts';
import { readWholeFile } from '../../kit/files/read-whole-file.ts';
import { secretBytes } from '../../kit/sealing/secret-bytes.ts';
import { isUnreached } from '../../kit/unreached-server.ts';
import { safeFilename } from '../../mail/letter/safe-filename.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import type { FileDialogs } from '../../shell/desktop-shell.ts';
import {
  attachmentReference,
  type DraftAttachmentStore,
  mayBeReadLater,
  storedAttachments,
  totalSize,
} from '../drafts/draft-attachments.ts';

const MAX_PICKS = 500;

export type LetterFile = DraftAttachmentRef & {
  /** The caller clears the bytes after use. */
  read(): Promise<Buffer>;
  /** True if a draft has the file already. */
  isStored?: true;
};
/** Encrypts new files. Returns the references that the profile stores for all of them. */
export type StoreFiles = (files: readonly LetterFile[]) => Promise<DraftAttachmentRef[]>;
type Draft = { attachments?: readonly DraftAttachmentRef[] } | undefined;

type Dependencies = ProfileStore & {
  dialogs: Pick<FileDialogs, 'open'>;
  attachmentStore: DraftAttachmentStore;
};

export type LetterAttachments = ReturnType<typeof createLetterAttachments>;

/** Reads the attachments of letters from drafts and from the disk. */
export function createLetterAttachments(dependencies: Dependencies) {
  const { load, mutate, dialogs, attachmentStore } = dependencies;
  /** Files that the user has chosen, until their letter is saved or sent. They are read only then. */
  const picks = new Map<string, LetterFile>();

  const ofDraft = (draft: Draft): LetterFile[] =>
    storedAttachments(draft).map((attachment) => ({
      ...attachment,
      isStored: true,
      read: async () => attachmentStore.read(await load(), attachment),
    }));

  return {
    ofDraft,

    async select(): Promise<DraftAttachmentRef[]> {
      const paths = await dialogs.open({ title: 'Выберите вложения', multiple: true });
      if (paths.length > MAX_ATTACHMENTS) throw new UserError('Можно выбрать не более 20 вложений.');
      const chosen: LetterFile[] = [];
      for (const path of paths) {
        const info = await stat(path);
        if (!info.isFile()) throw new UserError('Выберите обычный файл.');
        const read = () => readWholeFile(path, info.size);
        chosen.push({ id: randomUUID(), filename: safeFilename(basename(path)), size: info.size, read });
      }
      assertAttachmentSize(chosen);
      for (const file of chosen) picks.set(file.id, file);
      for (const id of [...picks.keys()].slice(0, -MAX_PICKS)) picks.delete(id);
      return chosen.map(attachmentReference);
    },
    release(ids: unknown): void {
      for (const id of readAttachmentIds(ids)) picks.delete(id);
    },

    /** Fetches the files of a draft that only the sync service has. Returns the ids of those that no longer exist. */
    async bringFiles(draft: Draft): Promise<string[]> {
      const lost: string[] = [];
      for (const file of ofDraft(draft)) {
        try {
          (await file.read()).fill(0);
        } catch (error) {
          if (isUnreached(error) || mayBeReadLater(error)) throw error;
          lost.push(file.id);
        }
      }
      return lost;
    },

    /** Returns the attachments with the given ids in this order, or all of the draft, followed by the forwarded ones. */
    choose(
      { attachmentIds }: Pick<DraftInput, 'attachmentIds'>,
      draft: Draft,
      forwarded: readonly LetterFile[] = [],
    ): LetterFile[] {
      const stored = ofDraft(draft);
      const named = readAttachmentIds(attachmentIds).map((id) => {
        const file = stored.find((attachment) => attachment.id === id) ?? picks.get(id);
        if (!file) throw new UserError('Выберите вложение заново.');
        return file;
      });
      const chosen = [...(attachmentIds ? named : stored), ...forwarded];
      if (chosen.length > MAX_ATTACHMENTS) throw new UserError('Можно добавить не более 20 вложений.');
      assertAttachmentSize(chosen);
      return chosen;
    },

    /** Changes the profile and stores the files of its letters. If one fails, neither is changed. */
    mutate<Result>(
      change: (profile: ProfileDocument, store: StoreFiles) => Result | Promise<Result>,
    ): Promise<Result> {
      const written: string[] = [];
      const changeWithFiles = (profile: ProfileDocument) =>
        change(profile, async (files) => {
          for (const file of files) {
            if (file.isStored) continue;
            using content = await readContent(file);
            written.push(file.id);
            await attachmentStore.write(profile, file.id, content);
          }
          return files.map(attachmentReference);
        });
      return mutate(changeWithFiles, () => attachmentStore.remove(written));
    },
  };
}

/** Reads the content of an attachment. The caller disposes of it with `using`. */
export async function readContent(file: Pick<LetterFile, 'size' | 'read'>): Promise<Buffer & Disposable> {
  const content = secretBytes(await file.read());
  if (content.length === file.size) return content;
  content.fill(0);
  throw new UserError('Размер вложения изменился.');
}

type ReadFile = LetterFile & { bytes: Buffer };

/** Reads all attachments, and clears their content after `use`. */
export async function withContents<Result>(
  attachments: readonly LetterFile[],
  use: (files: readonly ReadFile[]) => Result | Promise<Result>,
): Promise<Result> {
  const files: ReadFile[] = [];
  try {
    for (const file of attachments) files.push({ ...file, bytes: await readContent(file) });
    return await use(files);
  } finally {
    for (const { bytes } of files) bytes.fill(0);
  }
}

/** Returns the attachment ids from the page, or an empty list. */
function readAttachmentIds(value: unknown): string[] {
  if (value === undefined) return [];
  const isList = Array.isArray(value) && value.length <= MAX_ATTACHMENTS;
  if (!isList || !value.every((id) => typeof id === 'string') || new Set(value).size !== value.length) {
    throw new UserError('Некорректные вложения. Можно добавить не более 20 файлов.');
  }
  return value;
}

function assertAttachmentSize(attachments: readonly { size: number }[]): void {
  if (totalSize(attachments) > MAX_ATTACHMENT_BYTES) {
    throw new UserError('Общий размер вложений превышает 20 МБ.');
  }
}
