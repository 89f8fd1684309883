import { randomUUID } from 'node:crypto';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import { type DraftAttachmentRef, MAX_ATTACHMENT_BYTES } from '../../../shared/compose/draft.ts';
import { tellFailure } from '../../changes/told-failure.ts';
import { refusalOf } from '../../kit/mail-refusal.ts';
import { createGrowingPauses } from '../../kit/waiting/growing-pauses.ts';
import { isPauseOver } from '../../kit/waiting/pause-over.ts';
import { createPeriodicLoop } from '../../kit/waiting/periodic-loop.ts';
import type { MailAccess, SentCopy } from '../../mail/access/mail-access.ts';
import { OWN_COPY_MS } from '../../mail/access/mail-limits.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import { mayBeReadLater } from '../drafts/draft-attachments.ts';
import {
  type LetterAttachments,
  type LetterFile,
  type StoreFiles,
  withContents,
} from './letter-attachments.ts';

declare module '../../profile/profile-document.ts' {
  interface ProfileDocument {
    /** Sent letters whose copies are still to be stored on the server, oldest first. */
    unfiledCopies?: UnfiledCopy[];
  }
}

const PAUSE_MS = 60_000;
/** The longest pause between two tries if the server refuses the copy, perhaps because the mailbox is full. */
const LONGEST_PAUSE_MS = 60 * 60_000;

export const NO_SENT_COPY =
  'Письмо отправлено, но копию в «Отправленные» сохранить не удалось. Повторная отправка не требуется.';

/**
 * A sent letter that is missing in the Sent folder. Its source is stored encrypted like draft attachments, in pieces
 * of at most their size.
 */
type UnfiledCopy = {
  accountId: string;
  messageId: string;
  attachments: DraftAttachmentRef[];
  /** Before this time the provider may still file its own copy. */
  fileAt?: number;
};

type Dependencies = ProfileStore & {
  mail: Pick<MailAccess, 'fileSentCopy'>;
  attachments: Pick<LetterAttachments, 'ofDraft'>;
  /** Called when the page has to load the state again. */
  changed: (accountId: string) => void;
};

export type SentCopies = ReturnType<typeof createSentCopies>;

/** Keeps a copy of each sent letter until the server has one, because the draft is removed at once. */
export function createSentCopies({ load, mutate, mail, attachments, changed }: Dependencies) {
  /** Copies that are being filed directly after the sending. */
  const atHand = new Set<string>();
  /** The pauses grow, because each try transfers the whole letter. */
  const refusals = createGrowingPauses(PAUSE_MS, LONGEST_PAUSE_MS);
  /** Files the kept copies again and again until the servers have them. */
  const filing = createPeriodicLoop(async () => {
    const { accounts, unfiledCopies = [] } = await load();
    if (unfiledCopies.length > 0) await Promise.allSettled(accounts.map(fileKept));
  }, PAUSE_MS);

  /** Files the copy unless the server has it, and then removes it here. */
  async function file(account: MailAccount, copy: SentCopy): Promise<void> {
    await mail.fileSentCopy(account, copy);
    await mutate((profile) => forget(profile, copy)).catch(() => {
      // The next try finds the copy on the server.
    });
  }

  /** The stored file is lost for good. Tells the user once that the Sent folder will lack this letter. */
  async function giveUp(copy: UnfiledCopy): Promise<void> {
    await mutate((profile) => {
      // Another user of this computer may have signed in meanwhile.
      if (!profile.unfiledCopies?.some(({ messageId }) => messageId === copy.messageId)) return;
      forget(profile, copy);
      tellFailure(profile, copy.accountId, NO_SENT_COPY);
    });
    changed(copy.accountId);
  }

  async function fileKept(account: MailAccount): Promise<void> {
    const { unfiledCopies = [] } = await load();
    for (const kept of unfiledCopies) {
      const { messageId, fileAt = 0 } = kept;
      if (!isPauseOver(fileAt, OWN_COPY_MS)) continue;
      if (kept.accountId !== account.id || atHand.has(messageId) || !refusals.isOver(messageId)) continue;
      const source = await withContents(attachments.ofDraft(kept), (pieces) =>
        Buffer.concat(pieces.map(({ bytes }) => bytes)),
      ).catch(async (error: unknown) => {
        if (!mayBeReadLater(error)) await giveUp(kept);
      });
      if (!source) continue;
      try {
        await file(account, { messageId, source });
        refusals.forget(messageId);
      } catch (error) {
        // Continue with the other letters if the server refuses this one.
        if (refusalOf(error) !== 'request') return;
        refusals.begin(messageId);
      }
    }
  }

  return {
    start: filing.start,
    stop: filing.stop,

    /** Runs within the write that removes the draft. */
    async keep(
      profile: ProfileDocument,
      accountId: string,
      { messageId, source, mayComeByItself }: SentCopy,
      store: StoreFiles,
    ): Promise<void> {
      atHand.add(messageId);
      const fileAt = mayComeByItself && { fileAt: Date.now() + OWN_COPY_MS };
      const copy = { accountId, messageId, attachments: await store(inPieces(source)), ...fileAt };
      profile.unfiledCopies = [...(profile.unfiledCopies ?? []), copy];
    },

    /**
     * Files the copy of a letter that was just sent. Returns false if the server has to be tried again later. If the
     * provider may file its own copy, a stored one waits for that.
     */
    async fileNow(account: MailAccount, copy: SentCopy, isKept: boolean): Promise<boolean> {
      try {
        if (isKept && copy.mayComeByItself) setTimeout(filing.wake, OWN_COPY_MS).unref();
        else await file(account, copy);
        return true;
      } catch {
        return false;
      } finally {
        atHand.delete(copy.messageId);
      }
    },
  };
}

function forget(profile: ProfileDocument, { messageId }: { messageId: string }): void {
  profile.unfiledCopies = profile.unfiledCopies?.filter((copy) => copy.messageId !== messageId) ?? [];
}

function inPieces(source: Buffer): LetterFile[] {
  const count = Math.ceil(source.length / MAX_ATTACHMENT_BYTES);
  return Array.from({ length: count }, (_, index) => {
    const piece = source.subarray(index * MAX_ATTACHMENT_BYTES, (index + 1) * MAX_ATTACHMENT_BYTES);
    // A copy, because the attachment store clears the content after writing it.
    const read = async () => Buffer.from(piece);
    return { id: randomUUID(), filename: 'letter.eml', size: piece.length, read };
  });
}
