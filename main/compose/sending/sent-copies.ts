import { randomUUID } from 'node:crypto';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import { type DraftAttachmentRef, MAX_ATTACHMENT_BYTES } from '../../../shared/compose/draft.ts';
import { tellFailure } from '../../changes/told-failure.ts';
import { createGrowingPauses } from '../../kit/growing-pauses.ts';
import { isPauseOver } from '../../kit/pause-over.ts';
import { createPeriodicLoop } from '../../kit/periodic-loop.ts';
import { isServerRefusal } from '../../mail/imap/imap-failure.ts';
import type { MailProvider, SentCopy } from '../../mail/mail-provider.ts';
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
    /** Sent letters whose copy the server has yet to take, oldest first. */
    unfiledCopies?: UnfiledCopy[];
  }
}

const PAUSE_MS = 60_000;
/** How long a provider may take to file its own copy. */
const OWN_COPY_MS = 20_000;
/** For a copy that the server refuses, perhaps because the mailbox is full. */
const LONGEST_PAUSE_MS = 60 * 60_000;

export const NO_SENT_COPY =
  'Письмо отправлено, но копию в «Отправленные» сохранить не удалось. Повторная отправка не требуется.';

/**
 * A delivered letter that the Sent folder lacks. Its source lies encrypted among the files of the drafts, cut into
 * pieces that are no larger than theirs.
 */
type UnfiledCopy = {
  accountId: string;
  messageId: string;
  attachments: DraftAttachmentRef[];
  /** Until then the provider may file one by itself. */
  fileAt?: number;
};

type Dependencies = ProfileStore & {
  mail: Pick<MailProvider, 'fileSentCopy'>;
  attachments: Pick<LetterAttachments, 'ofDraft'>;
  /** The page is to ask for the state anew. */
  changed: (accountId: string) => void;
};

export type SentCopies = ReturnType<typeof createSentCopies>;

/** Keeps every sent letter until the server has its copy: its draft is gone by then. */
export function createSentCopies({ load, mutate, mail, attachments, changed }: Dependencies) {
  /** Filed by whoever has just sent them. */
  const atHand = new Set<string>();
  /** Each try sends the whole letter. */
  const refusals = createGrowingPauses(PAUSE_MS, LONGEST_PAUSE_MS);
  /** Brings to the servers what is kept for them. */
  const filing = createPeriodicLoop(async () => {
    const { accounts, unfiledCopies = [] } = await load();
    if (unfiledCopies.length > 0) await Promise.allSettled(accounts.map(fileKept));
  }, PAUSE_MS);

  /** Files the copy, unless the server has it, and forgets it here. */
  async function file(account: MailAccount, copy: SentCopy): Promise<void> {
    await mail.fileSentCopy(account, copy);
    await mutate((profile) => forget(profile, copy)).catch(() => {
      // Filed once more, it is found there.
    });
  }

  /** Nothing can bring a lost file back. The user learns once that this letter will be missing. */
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
        // One letter that the server refuses holds up no other.
        if (!isServerRefusal(error) || error.authenticationFailed) return;
        refusals.begin(messageId);
      }
    }
  }

  return {
    start: filing.start,
    stop: filing.stop,

    /** Part of the write that removes the draft. */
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
     * Files what was sent just now. False when that has to wait for the server. A copy that is kept here can wait until the
     * provider has had the time to file its own.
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
    // Who stores an attachment clears what it has read.
    const read = async () => Buffer.from(piece);
    return { id: randomUUID(), filename: 'letter.eml', size: piece.length, read };
  });
}
