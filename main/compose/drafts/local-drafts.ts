import { randomUUID } from 'node:crypto';
import type { DraftInput, PublicDraft } from '../../../shared/compose/draft.ts';
import { UserError } from '../../../shared/user-error.ts';
import { findChangedAccount } from '../../accounts/stored-account.ts';
import { inputText } from '../../kit/input/input-text.ts';
import { isUnreached } from '../../kit/unreached-server.ts';
import type { MailProvider } from '../../mail/mail-provider.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import type { FileDialogs } from '../../shell/desktop-shell.ts';
import { createLeaving, type SendThere } from '../sending/leaving.ts';
import { createLetterAttachments, type LetterFile } from '../sending/letter-attachments.ts';
import { createSentCopies } from '../sending/sent-copies.ts';
import { assertStoreBudget, type DraftAttachmentStore, mayBeReadLater } from './draft-attachments.ts';
import { createLetterTurns, type LetterTurns } from './letter-turns.ts';
import { assertNotScheduled, draftOf, dropDraft, hasMoved, MOVED } from './profile-drafts.ts';
import { draftContent, publicDraft, type StoredDraft } from './stored-draft.ts';

export type LocalDrafts = ReturnType<typeof createLocalDrafts>;
/** Access to the letters of this computer for the modules that exchange them with the sync service. */
export type LettersHere = Pick<ProfileStore, 'load' | 'mutate'> & {
  localDrafts: LocalDrafts;
  turns: LetterTurns;
};

/** The state of a shared draft when somebody begins to edit it on this computer. */
type BegunDraft = Pick<StoredDraft, 'attachments' | 'there'> & {
  /** True for a copy, whose files get new ids. */
  isCopy?: boolean;
};

export type LocalDraftsDependencies = ProfileStore & {
  mail: Pick<MailProvider, 'readAttachments' | 'sendMessage' | 'fileSentCopy'>;
  dialogs: Pick<FileDialogs, 'open'>;
  attachmentStore: DraftAttachmentStore;
  accountsChanged: (accountId: string) => void;
  turns?: LetterTurns;
  sendThere?: SendThere;
};

/** Saves, deletes and sends the drafts of this computer, with their attachments. */
export function createLocalDrafts(dependencies: LocalDraftsDependencies) {
  const { load, mutate, mail, dialogs, attachmentStore, accountsChanged } = dependencies;
  const { turns = createLetterTurns(), sendThere = async () => undefined } = dependencies;
  const attachments = createLetterAttachments({ load, mutate, mail, dialogs, attachmentStore });
  const sentCopies = createSentCopies({ load, mutate, mail, attachments, changed: accountsChanged });
  const leaving = createLeaving({ load, mutate, mail, attachments, sentCopies, turns, sendThere });

  /** `begun` is given when a shared draft gets its first local text. */
  async function saveDraft(input: DraftInput, begun?: BegunDraft): Promise<PublicDraft> {
    const id = input.id === undefined ? randomUUID() : inputText(input.id, 'черновик', 100);
    const accountId = inputText(input.accountId, 'почтовый аккаунт', 100);
    const content = draftContent(input);
    const forwarded = await attachments.readForwarded(input.forward);
    const draft = await attachments.mutate(async (profile, store) => {
      const previous = editableDraft(profile, id, accountId);
      const before = previous ?? begun;
      if (!before && hasMoved(profile, turns, id)) throw new UserError(MOVED, { code: 'draft_conflict' });
      const named = attachments.choose(input, before, forwarded);
      const chosen = begun?.isCopy ? named.map(copyOf) : named;
      const others = (profile.drafts ?? []).filter((other) => other.id !== id);
      const message = 'Хранилище вложений черновиков заполнено. Удалите ненужные черновики.';
      assertStoreBudget([...others, { attachments: chosen, there: before?.there }], message);
      const { sending } = previous ?? {};
      const saved: StoredDraft = {
        id,
        accountId,
        ...content,
        ...(previous?.keepLocal && { keepLocal: true }),
        ...(before?.there && { there: before.there }),
        // The changed text is another letter than the one that the service was to send.
        ...(sending && { sending: sending.is === 'asked' ? { is: 'apart' } : sending }),
        updatedAt: timeAfter(previous?.updatedAt),
        attachments: await store(chosen),
      };
      profile.drafts = [saved, ...others];
      return publicDraft(saved, profile);
    });
    attachments.release(draft.attachments.map((attachment) => attachment.id));
    return draft;
  }

  function editableDraft(profile: ProfileDocument, id: string, accountId: string): StoredDraft | undefined {
    findChangedAccount(profile, accountId);
    const draft = draftOf(profile, id);
    if (leaving.isSending(id) || (!draft && leaving.hasLeft(id))) {
      throw new UserError('Этот черновик уже отправляется или отправлен.');
    }
    assertNotScheduled(profile, id);
    return draft;
  }

  /** Fetches the files of a draft that only the sync service has. Returns the ids of those that no longer exist. */
  async function bringFiles(draft: Pick<StoredDraft, 'attachments'>): Promise<string[]> {
    const lost: string[] = [];
    for (const file of attachments.ofDraft(draft)) {
      try {
        (await file.read()).fill(0);
      } catch (error) {
        if (isUnreached(error) || mayBeReadLater(error)) throw error;
        lost.push(file.id);
      }
    }
    return lost;
  }

  async function deleteDraft(id: string): Promise<void> {
    await mutate((profile) => {
      assertNotScheduled(profile, id);
      dropDraft(profile, id);
    });
    leaving.forget(id);
  }

  return {
    attachments,
    bringFiles,
    saveDraft,
    deleteDraft,
    send: leaving.send,
    isSending: leaving.isSending,
    /** Continues the work that an earlier run of the program has left. */
    start: sentCopies.start,
    /** Resolves when no letter is being sent any more. */
    async stop(): Promise<void> {
      sentCopies.stop();
      await leaving.settled();
    },
  };
}

/** Returns the same file with a new id. A lost file keeps its id, because it has no content to store. */
function copyOf(file: LetterFile): LetterFile {
  const { filename, size, read, isLost } = file;
  return isLost ? file : { id: randomUUID(), filename, size, read };
}

/** Returns the current time, but never the same as for the last save: it identifies the text. */
function timeAfter(last: string | undefined): string {
  const now = Date.now();
  const ahead = Date.parse(last ?? '') - now;
  return new Date(now + (ahead >= 0 && ahead < 1_000 ? ahead + 1 : 0)).toISOString();
}
