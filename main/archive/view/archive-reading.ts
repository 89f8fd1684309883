import type { Readable } from 'node:stream';
import { isManagedGmail, type MailAccount } from '../../../shared/accounts/account.ts';
import type { FormattedMessage } from '../../../shared/mail/document.ts';
import {
  type EncodedAttachment,
  type MessageRef,
  messagePlace,
  type ThreadListing,
} from '../../../shared/mail/message.ts';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import type { AccountMessageRef, MailAccess } from '../../mail/access/mail-access.ts';
import {
  isCurrentMethodRef,
  requireCurrentMethodRef,
  staleMethodRef,
} from '../../mail/access/method-reference.ts';
import type { LocalMail } from './archive-trust.ts';
import { localMessage, openCopy } from './local-copies.ts';
import { localThread } from './local-thread.ts';

type Dependencies = LocalMail & {
  remoteMail: Pick<MailAccess, 'readMessage' | 'readAttachments' | 'withRawMessages' | 'listThread'>;
  updateFlags: MailAccess['updateFlags'];
};

/** Loaded when the first letter is opened, to keep the start of the program fast. */
const letterReading = () => import('../../mail/letter/stored-letter.ts');

/** Reads messages from the archive if they are stored, otherwise from the server. */
export function createArchiveReading({ archive, sync, remoteMail, updateFlags }: Dependencies) {
  const local = { archive, sync };

  /** Returns the stored raw message. After any error it returns null, and the server is used instead. */
  async function storedCopy(account: MailAccount, ref: AccountMessageRef) {
    try {
      const summary = await localMessage(local, account, ref);
      const copy = summary && (await openCopy(local, summary));
      return copy && { summary, ...copy };
    } catch {
      return null;
    }
  }

  async function readStored(account: MailAccount, ref: AccountMessageRef): Promise<FormattedMessage | null> {
    const { readArchivedMessage } = await letterReading();
    const copy = await storedCopy(account, ref);
    return copy && readArchivedMessage(copy.summary, copy.source).catch(() => null);
  }

  const reading = {
    async readMessage(
      account: MailAccount,
      ref: AccountMessageRef & { markRead?: boolean },
    ): Promise<FormattedMessage> {
      const message = await readStored(account, ref);
      if (!message) {
        requireCurrentMethodRef(account, ref);
        return remoteMail.readMessage(account, ref);
      }
      const isOfPresentMethod = isCurrentMethodRef(account, ref);
      if (!message.read && ref.markRead !== false && isOfPresentMethod) {
        updateFlags(account, { ...messagePlace(message), folder: ref.folder, read: true }).catch(() => {});
      }
      return message;
    },

    async withRawMessages(
      account: MailAccount,
      refs: MessageRef[],
      consume: (source: Readable, size: number, ref: MessageRef) => Promise<void>,
    ): Promise<void> {
      const missing: MessageRef[] = [];
      for (const ref of refs) {
        const copy = await storedCopy(account, ref);
        if (!copy) {
          missing.push(ref);
          continue;
        }
        try {
          await consume(copy.source, copy.size, ref);
        } finally {
          copy.source.destroy();
        }
      }
      const [first] = missing;
      if (first) {
        requireCurrentMethodRef(account, first);
        await remoteMail.withRawMessages(account, missing, consume);
      }
    },

    async readAttachments(
      account: MailAccount,
      ref: AccountMessageRef & { attachmentBundle?: boolean },
      indices: number[],
      signal?: AbortSignal,
    ): Promise<EncodedAttachment[]> {
      const { readArchivedAttachments } = await letterReading();
      const copy = await storedCopy(account, ref);
      if (copy) return readArchivedAttachments(copy.source, indices, ref.attachmentBundle);
      requireCurrentMethodRef(account, ref);
      return remoteMail.readAttachments(account, ref, indices, signal);
    },

    async readAttachment(
      account: MailAccount,
      ref: AccountMessageRef & { index: number },
    ): Promise<Omit<EncodedAttachment, 'size'>> {
      const [attachment] = await reading.readAttachments(account, ref, [ref.index]);
      if (!attachment) throw new UserError('Вложение не найдено', { code: 'NOT_FOUND' });
      const { size: _size, ...kept } = attachment;
      return kept;
    },

    /** Returns null if the message isn't stored. Never contacts the server. */
    async withLocalAttachment<Result>(
      account: MailAccount,
      ref: AccountMessageRef & { index: number },
      consume: (attachment: { filename: string; contentType: string; content: Readable }) => Promise<Result>,
    ): Promise<{ saved: Result } | null> {
      const { withArchivedAttachment } = await letterReading();
      const copy = await storedCopy(account, ref);
      if (!copy) return null;
      const saved = await withArchivedAttachment(copy.source, ref.index, (attachment, content) =>
        consume({ ...attachment, content }),
      );
      return { saved };
    },

    async listThread(account: MailAccount, ref: AccountMessageRef): Promise<ThreadListing> {
      const stored = await localThread(local, account, ref).catch(() => null);
      if (!isCurrentMethodRef(account, ref)) {
        if (!stored) throw staleMethodRef();
        return { ...stored, partial: true };
      }
      if (stored && !stored.partial) return stored;
      try {
        const live = await remoteMail.listThread(account, ref);
        return stored && live.partial && live.messages.length <= stored.messages.length ? stored : live;
      } catch (error) {
        const hasFolderChanged = errorCode(error) === 'STALE_MAILBOX' && !isManagedGmail(account);
        if (!stored || hasFolderChanged) throw error;
        return stored;
      }
    },
  };
  return reading;
}
