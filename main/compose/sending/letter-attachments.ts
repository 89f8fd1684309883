import { randomUUID } from 'node:crypto';
import type { DraftAttachmentRef, DraftInput } from '../../../shared/compose/draft.ts';
import { UserError } from '../../../shared/user-error.ts';
import { findAccount } from '../../accounts/stored-account.ts';
import { isUnreached } from '../../kit/unreached-server.ts';
import type { MailProvider } from '../../mail/mail-provider.ts';
import { requireCurrentMethodRef } from '../../mail/method-reference.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { assertAttachmentSize, storedAttachments, unreadableFile } from '../drafts/attachment-rules.ts';
import type { DraftAttachmentStore } from '../drafts/draft-attachments.ts';
import type { PickedAttachments } from '../drafts/picked-attachments.ts';
import { attachmentKey, type StoredDraft } from '../drafts/stored-draft.ts';

type ReadableFile = DraftAttachmentRef & {
  /** The bytes are the caller's, who clears them after use. */
  read(): Promise<Buffer>;
};
/** An attachment of a letter that is being written, with the way to its content. */
export type LeavingFile = ReadableFile & {
  /** Already in the store, under its id. */
  isStored: boolean;
};

type Dependencies = {
  mail: Pick<MailProvider, 'readAttachments'>;
  picks: PickedAttachments;
  attachmentStore: DraftAttachmentStore;
};

export type LetterAttachments = ReturnType<typeof createLetterAttachments>;

/** Finds the attachments of a letter wherever they are: in its draft, on the disk or in a letter on the server. */
export function createLetterAttachments({ mail, picks, attachmentStore }: Dependencies) {
  function ofDraft(
    draft: Pick<StoredDraft, 'attachments'> | undefined,
    profile: ProfileDocument,
  ): LeavingFile[] {
    return storedAttachments(draft).map((attachment) => ({
      ...attachment,
      isStored: true,
      async read() {
        const key = attachmentKey(profile, false);
        try {
          return await attachmentStore.read(attachment, key);
        } catch (error) {
          throw isUnreached(error) ? error : unreadableFile(attachment.filename, error);
        } finally {
          key.fill(0);
        }
      },
    }));
  }

  return {
    ofDraft,

    /** The named attachments in their order. */
    resolve(
      ids: readonly string[],
      draft: Pick<StoredDraft, 'attachments'> | undefined,
      profile: ProfileDocument,
    ): LeavingFile[] {
      const stored = ofDraft(draft, profile);
      const attachments = ids.map((id): LeavingFile => {
        const known = stored.find((attachment) => attachment.id === id);
        if (known) return known;
        const pick = picks.find(id);
        if (!pick) throw new UserError('Выберите вложение заново.');
        const { filename, size } = pick;
        return { id, filename, size, isStored: false, read: () => picks.read(id) };
      });
      assertAttachmentSize(attachments);
      return attachments;
    },

    async readForwarded(forward: DraftInput['forward'], profile: ProfileDocument): Promise<LeavingFile[]> {
      if (!forward) return [];
      const account = findAccount(profile, forward.source.accountId);
      requireCurrentMethodRef(account, forward.source);
      const files = await mail.readAttachments(account, forward.source, forward.indices);
      return files.map(({ filename, size, contentBase64 }) => ({
        id: randomUUID(),
        filename,
        size,
        isStored: false,
        read: async () => Buffer.from(contentBase64, 'base64'),
      }));
    },

    /**
     * Encrypts the attachments that are not in the store yet. `written` learns of each file before it is written, to
     * `discard` them when the profile does not get to know them.
     */
    async store(
      attachments: readonly LeavingFile[],
      profile: ProfileDocument,
      written: string[],
    ): Promise<void> {
      if (attachments.length === 0) return;
      const key = attachmentKey(profile, true);
      try {
        for (const attachment of attachments) {
          if (attachment.isStored) continue;
          await withContent(attachment, async (content) => {
            written.push(attachment.id);
            await attachmentStore.write(attachment.id, content, key);
          });
        }
      } finally {
        key.fill(0);
      }
    },
    discard: async (written: readonly string[]) => attachmentStore.remove(written),
  };
}

/** The content of an attachment, which the caller clears after use. */
export async function readContent({ size, read }: Pick<ReadableFile, 'size' | 'read'>): Promise<Buffer> {
  const content = await read();
  if (content.length === size) return content;
  content.fill(0);
  throw new UserError('Размер вложения изменился.');
}

/** Hands over the content of an attachment and clears it afterwards. */
export async function withContent<Result>(
  attachment: LeavingFile,
  use: (content: Buffer) => Result | Promise<Result>,
): Promise<Result> {
  const content = await readContent(attachment);
  try {
    return await use(content);
  } finally {
    content.fill(0);
  }
}

export type AttachmentContent = { id: string; filename: string; bytes: Buffer };

/** Hands over the content of all attachments at once and clears it afterwards. */
export async function withContents<Result>(
  attachments: readonly ReadableFile[],
  use: (files: AttachmentContent[]) => Result | Promise<Result>,
): Promise<Result> {
  const files: AttachmentContent[] = [];
  try {
    for (const attachment of attachments) {
      const { id, filename } = attachment;
      files.push({ id, filename, bytes: await readContent(attachment) });
    }
    return await use(files);
  } finally {
    for (const { bytes } of files) bytes.fill(0);
  }
}
