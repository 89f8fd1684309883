import { randomUUID } from 'node:crypto';
import type { DraftInput, PublicDraft } from '../../../shared/compose/draft.ts';
import { UserError } from '../../../shared/user-error.ts';
import { findAccount, findChangedAccount } from '../../accounts/stored-account.ts';
import { inputText } from '../../kit/input/input-text.ts';
import type { MailAccess } from '../../mail/access/mail-access.ts';
import { requireCurrentMethodRef } from '../../mail/access/method-reference.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import { createLeaving, type SendThere } from '../sending/leaving.ts';
import type { LetterAttachments, LetterFile } from '../sending/letter-attachments.ts';
import { createSentCopies } from '../sending/sent-copies.ts';
import { assertStoreBudget } from './draft-attachments.ts';
import type { LetterTurns } from './letter-turns.ts';
import { assertNotScheduled, draftOf, dropDraft, hasMoved, MOVED } from './profile-drafts.ts';
import { draftContent, publicDraft, type StoredDraft } from './stored-draft.ts';

export type LocalDrafts = ReturnType<typeof createLocalDrafts>;

/** The state of a shared draft when somebody begins to edit it on this computer. */
type BegunDraft = Pick<StoredDraft, 'attachments' | 'there' | 'sending'> & {
  /** True for a copy, whose files get new ids. */
  isCopy?: boolean;
};

export type LocalDraftsDependencies = ProfileStore & {
  mail: Pick<MailAccess, 'readAttachments' | 'sendMessage' | 'fileSentCopy'>;
  attachments: LetterAttachments;
  turns: LetterTurns;
  accountsChanged: (accountId: string) => void;
  sendThere: SendThere;
};

/** Saves, deletes and sends the drafts of this computer, with their attachments. */
export function createLocalDrafts(dependencies: LocalDraftsDependencies) {
  const { load, mutate, mail, attachments, turns, accountsChanged, sendThere } = dependencies;
  const sentCopies = createSentCopies({ load, mutate, mail, attachments, changed: accountsChanged });
  const leaving = createLeaving({ load, mutate, mail, attachments, sentCopies, turns, sendThere });

  /** `begun` is given when a shared draft gets its first local text. */
  async function saveDraft(input: DraftInput, begun?: BegunDraft): Promise<PublicDraft> {
    const id = input.id === undefined ? randomUUID() : inputText(input.id, 'черновик', 100);
    const accountId = inputText(input.accountId, 'почтовый аккаунт', 100);
    const content = draftContent(input);
    const forwarded = await readForwarded(input.forward);
    const draft = await attachments.mutate(async (profile, store) => {
      const previous = editableDraft(profile, id, accountId);
      const before = previous ?? begun;
      if (!before && hasMoved(profile, turns, id)) throw new UserError(MOVED, { code: 'draft_conflict' });
      const named = attachments.choose(input, before, forwarded);
      const chosen = begun?.isCopy ? named.map(copyOf) : named;
      const others = (profile.drafts ?? []).filter((other) => other.id !== id);
      const message = 'Хранилище вложений черновиков заполнено. Удалите ненужные черновики.';
      assertStoreBudget([...others, { attachments: chosen, there: before?.there }], message);
      const { sending } = before ?? {};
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

  async function readForwarded(forward: DraftInput['forward']): Promise<LetterFile[]> {
    if (!forward) return [];
    const account = findAccount(await load(), forward.source.accountId);
    requireCurrentMethodRef(account, forward.source);
    const files = await mail.readAttachments(account, forward.source, forward.indices);
    return files.map(({ filename, size, contentBase64 }) => {
      return { id: randomUUID(), filename, size, read: async () => Buffer.from(contentBase64, 'base64') };
    });
  }

  async function deleteDraft(id: string): Promise<void> {
    await mutate((profile) => {
      assertNotScheduled(profile, id);
      dropDraft(profile, id);
    });
    leaving.forget(id);
  }

  return {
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
