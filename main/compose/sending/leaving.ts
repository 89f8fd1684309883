import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { DeliveryResult, SendMessageInput } from '../../../shared/compose/draft.ts';
import { normalizeSenderDisplayName } from '../../../shared/compose/sender-display-name.ts';
import { untilAborted } from '../../../shared/until-aborted.ts';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import { findAccount } from '../../accounts/stored-account.ts';
import { derivedUuid } from '../../kit/derived-uuid.ts';
import type { Delivery, MailAccess, OutgoingMessage } from '../../mail/access/mail-access.ts';
import { UnconfirmedDelivery } from '../../mail/smtp/smtp-send-error.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import { accountSenderDisplayName } from '../../settings/sender-names.ts';
import { rememberRecipients } from '../drafts/compose-preferences.ts';
import type { LetterTurns } from '../drafts/letter-turns.ts';
import { assertNotScheduled, changeDraft, draftOf, dropDraft } from '../drafts/profile-drafts.ts';
import { type StoredDraft, UNCONFIRMED_CODE, unconfirmedSending } from '../drafts/stored-draft.ts';
import { type LetterAttachments, withContents } from './letter-attachments.ts';
import { NO_SENT_COPY, type SentCopies } from './sent-copies.ts';

const GONE = 'Черновик уже отправляется, отправлен или удалён. Обновите список черновиков.';
const NOT_REMOVED = 'Черновик не удалился. Повторная отправка не требуется.';

/** The letter is saved as a draft before it is sent, so that no failure can lose it. */
type Letter = SendMessageInput & { draftId: string };
/** Set when the schedule sends the letter and no user can be asked. */
export type ScheduledSend = { senderDisplayName?: string | undefined; signal?: AbortSignal };
/** Sends a letter through the sync service. Returns undefined if it has to be sent from this computer. */
export type SendThere = (
  draft: StoredDraft,
  scheduled: ScheduledSend | undefined,
) => Promise<DeliveryResult | undefined>;

type Dependencies = ProfileStore & {
  mail: Pick<MailAccess, 'sendMessage'>;
  attachments: LetterAttachments;
  sentCopies: SentCopies;
  turns: LetterTurns;
  sendThere: SendThere;
};

/**
 * Sends all letters of this computer, each at most once. A letter stays a stored draft until a server has accepted
 * it. The same write replaces the draft by a copy for the Sent folder.
 */
export function createLeaving(dependencies: Dependencies) {
  const { load, mutate, mail, attachments, sentCopies, turns, sendThere } = dependencies;
  /** Drafts that are being sent, or were accepted but could not be removed. */
  const leaving = new Set<string>();
  /** Drafts that were sent and removed. A late save would otherwise create them again; an import may bring them back. */
  const gone = new Set<string>();
  const underway = new Set<Promise<DeliveryResult>>();

  async function leave(input: Letter, scheduled?: ScheduledSend): Promise<DeliveryResult> {
    const { draftId: id } = input;
    const profile = await load();
    const account = findAccount(profile, input.accountId);
    if (!scheduled) assertNotScheduled(profile, id);
    const draft = draftOf(profile, id);
    if (!draft || leaving.has(id)) throw new UserError(GONE);
    if (draft.sending) throw unconfirmedSending();
    leaving.add(id);
    try {
      const delivery = await deliver(input, draft, scheduled);
      attachments.release(input.attachmentIds);
      return await settle(account, delivery, id);
    } catch (error) {
      leaving.delete(id);
      if (error instanceof UnconfirmedDelivery) throw unconfirmedSending(error);
      if (errorCode(error) !== UNCONFIRMED_CODE) await forgetSending(id);
      throw error;
    }
  }

  async function deliver(
    input: Letter,
    draft: StoredDraft,
    scheduled: ScheduledSend | undefined,
  ): Promise<Delivery> {
    const sending = sendThere(draft, scheduled);
    const sentThere = await untilAborted(sending, scheduled?.signal);
    if (sentThere) return sentThere;

    const profile = await load();
    const sender = withSenderName(profile, findAccount(profile, input.accountId), scheduled);
    return withContents(attachments.choose(input, draft), async (files) => {
      const { default: libmime } = await import('libmime');
      const message: OutgoingMessage = {
        ...contentOf(input),
        // The same on every device and in every restored profile, so that the letter is found in the Sent folder.
        onceAs: derivedUuid(draft.id),
        ...(scheduled && { isUnattended: true }),
        attachments: files.map(({ filename, bytes }) => ({
          filename,
          // Without the type many programs don't display pictures.
          contentType: libmime.detectMimeType(filename),
          content: bytes,
        })),
      };
      await noteSending(draft.id);
      return mail.sendMessage(sender, message, scheduled?.signal);
    });
  }

  /**
   * Written before the letter is sent, and removed when the result is known. If it is found after a crash or a lost
   * connection, the user is asked.
   */
  async function noteSending(draftId: string): Promise<void> {
    const isNoted = await changeDraft(mutate, { id: draftId }, (draft) => {
      draft.sending = { is: 'handed over' };
    });
    if (!isNoted) throw new UserError(GONE);
  }

  async function forgetSending(draftId: string): Promise<void> {
    const forget = (draft: StoredDraft) => void delete draft.sending;
    // A failure here only causes an unnecessary question at the next sending, and must not hide the first error.
    await changeDraft(mutate, turns.whereIs(draftId), forget).catch(() => {});
  }

  /** The server has accepted the letter. Replaces the draft by its copy; failures are reported as warnings. */
  async function settle(sender: MailAccount, delivery: Delivery, draftId: string): Promise<DeliveryResult> {
    const { copy, ...result } = delivery;
    const isReplaced = await replaceDraft(sender.id, delivery, draftId);
    if (isReplaced) {
      leaving.delete(draftId);
      gone.add(draftId);
    }
    const isFiled = !copy || (await sentCopies.fileNow(sender, copy, isReplaced));
    const warning = [result.warning, !isFiled && NO_SENT_COPY, !isReplaced && NOT_REMOVED].filter(Boolean);
    return {
      ...result,
      ...(copy && { sentCopySaved: isFiled }),
      ...(warning.length > 0 && { warning: warning.join(' ') }),
    };
  }

  async function replaceDraft(
    accountId: string,
    { copy, accepted }: Delivery,
    draftId: string,
  ): Promise<boolean> {
    const replacing = attachments.mutate(async (profile, store) => {
      dropDraft(profile, turns.whereIs(draftId).id);
      if (!profile.accounts.some(({ id }) => id === accountId)) return;
      if (accepted.length > 0) rememberRecipients(profile, accountId, accepted);
      if (copy) await sentCopies.keep(profile, accountId, copy, store);
    });
    return replacing.then(
      () => true,
      () => false,
    );
  }

  return {
    send(...letter: Parameters<typeof leave>): Promise<DeliveryResult> {
      const work = leave(...letter);
      underway.add(work);
      const end = () => underway.delete(work);
      work.then(end, end);
      return work;
    },
    /** Resolves when no letter is being sent any more. */
    async settled(): Promise<void> {
      await Promise.allSettled(underway);
    },
    isSending: (draftId: string) => leaving.has(draftId),
    hasLeft: (draftId: string) => gone.has(draftId),
    /** Called when the draft was deleted. */
    forget: (draftId: string) => void leaving.delete(draftId),
  };
}

function contentOf(input: Letter): OutgoingMessage {
  const { accountId, draftId, attachmentIds, revision, isRepeated, ...content } = input;
  return content;
}

/** A mailbox that is connected for all devices has the same sender name on all of them. */
function withSenderName(
  profile: ProfileDocument,
  account: MailAccount,
  scheduled?: ScheduledSend,
): MailAccount {
  if (!account.cloudConnection) return account;
  const queued = normalizeSenderDisplayName(scheduled?.senderDisplayName);
  const name = queued ?? accountSenderDisplayName(profile, account.id);
  if (name === undefined) return account;
  return { ...account, displayName: name || account.email.slice(0, account.email.lastIndexOf('@')) };
}
