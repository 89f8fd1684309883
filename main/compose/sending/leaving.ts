import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { DeliveryResult, SendMessageInput } from '../../../shared/compose/draft.ts';
import { normalizeSenderDisplayName } from '../../../shared/compose/sender-display-name.ts';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import { findAccount } from '../../accounts/stored-account.ts';
import { derivedUuid } from '../../kit/derived-uuid.ts';
import { orCancelled } from '../../kit/or-cancelled.ts';
import type { Delivery, MailProvider, OutgoingMessage } from '../../mail/mail-provider.ts';
import { UnconfirmedDelivery } from '../../mail/smtp/smtp-send-error.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import { accountSenderDisplayName } from '../../settings/sender-names.ts';
import { rememberRecipients } from '../drafts/compose-preferences.ts';
import type { LetterTurns } from '../drafts/letter-turns.ts';
import { assertNotScheduled, changeDraft, draftOf, dropDraft } from '../drafts/profile-drafts.ts';
import { type StoredDraft, UNCONFIRMED_CODE, unconfirmedSending } from '../drafts/stored-draft.ts';
import { type LetterAttachments, withContents } from './letter-attachments.ts';
import { NO_SENT_COPY, type SentCopies } from './sent-copies.ts';

export const GONE = 'Черновик уже отправляется, отправлен или удалён. Обновите список черновиков.';
const NOT_REMOVED = 'Черновик не удалился. Повторная отправка не требуется.';

/** What leaves is a draft already, so that it is still there whatever happens on the way. */
type Letter = SendMessageInput & { draftId: string };
/** A send that the schedule has started: nobody is there to be asked. */
export type ScheduledSend = { senderDisplayName?: string | undefined; signal?: AbortSignal };
/** Sends a letter from the sync service. Undefined when the letter has to leave from this computer. */
export type SendThere = (
  draft: StoredDraft,
  scheduled: ScheduledSend | undefined,
) => Promise<DeliveryResult | undefined>;

type Dependencies = ProfileStore & {
  mail: Pick<MailProvider, 'sendMessage'>;
  attachments: LetterAttachments;
  sentCopies: SentCopies;
  turns: LetterTurns;
  sendThere: SendThere;
};

/**
 * The one way out for letters, whoever sends them. Each leaves at most once, whatever happens to the program in between: it
 * is a stored draft until a server has taken it, and from the same moment on a copy that waits for the Sent folder.
 */
export function createLeaving(dependencies: Dependencies) {
  const { load, mutate, mail, attachments, sentCopies, turns, sendThere } = dependencies;
  /** On their way, or accepted for delivery but still among the drafts. */
  const leaving = new Set<string>();
  /** Sent and gone from the drafts. Whoever still saves one of them would send it anew. */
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
    const sentThere = await (scheduled?.signal ? orCancelled(sending, scheduled.signal) : sending);
    if (sentThere) return sentThere;

    const profile = await load();
    const sender = withSenderName(profile, findAccount(profile, input.accountId), scheduled);
    return withContents(attachments.choose(input, draft), async (files) => {
      const { default: libmime } = await import('libmime');
      const message: OutgoingMessage = {
        ...contentOf(input),
        // Every device and every restored profile gives the letter this name: the Sent folder tells whether it has left.
        onceAs: derivedUuid(draft.id),
        ...(scheduled && { isUnattended: true }),
        attachments: files.map(({ filename, bytes }) => ({
          filename,
          // Without its type, many programs offer a picture only as a file to save.
          contentType: libmime.detectMimeType(filename),
          content: bytes,
        })),
      };
      await noteSending(draft.id);
      return mail.sendMessage(sender, message, scheduled?.signal);
    });
  }

  /**
   * Written before the letter leaves, and kept until it is known how the sending ended: whoever sends the draft after
   * a crash or a lost connection is told first.
   */
  async function noteSending(draftId: string): Promise<void> {
    const isNoted = await changeDraft(mutate, { id: draftId }, (draft) => {
      draft.sending = { is: 'handed over' };
    });
    if (!isNoted) throw new UserError(GONE);
  }

  async function forgetSending(draftId: string): Promise<void> {
    const forget = (draft: StoredDraft) => void delete draft.sending;
    // The next send will ask without need, which is better than to hide why this one failed.
    await changeDraft(mutate, turns.whereIs(draftId), forget).catch(() => {});
  }

  /** The letter has left: its copy takes the place of its draft, and nothing that fails here is a failed sending. */
  async function settle(sender: MailAccount, delivery: Delivery, draftId: string): Promise<DeliveryResult> {
    const { copy, ...result } = delivery;
    const isReplaced = await replaceDraft(sender.id, delivery, draftId);
    const isFiled = !copy || (await sentCopies.fileNow(sender, copy, isReplaced));
    // A draft that could not be replaced is the user's only copy until the server has one.
    const isRemoved = isReplaced || (isFiled && (await removeDraft(draftId)));
    if (isRemoved) {
      leaving.delete(draftId);
      gone.add(draftId);
    }
    const warning = [result.warning, !isFiled && NO_SENT_COPY, !isRemoved && NOT_REMOVED].filter(Boolean);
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
    return succeeds(replacing);
  }

  const removeDraft = (draftId: string) =>
    succeeds(mutate((profile) => dropDraft(profile, turns.whereIs(draftId).id)));

  return {
    send(...letter: Parameters<typeof leave>): Promise<DeliveryResult> {
      const work = leave(...letter);
      underway.add(work);
      const end = () => underway.delete(work);
      work.then(end, end);
      return work;
    },
    /** Settles when no letter is on its way any more. */
    async settled(): Promise<void> {
      await Promise.allSettled(underway);
    },
    isSending: (draftId: string) => leaving.has(draftId),
    hasLeft: (draftId: string) => gone.has(draftId),
    /** The draft is gone by another way. */
    forget: (draftId: string) => void leaving.delete(draftId),
  };
}

function succeeds(work: Promise<unknown>): Promise<boolean> {
  return work.then(
    () => true,
    () => false,
  );
}

function contentOf(input: Letter): OutgoingMessage {
  const { accountId, draftId, attachmentIds, revision, isRepeated, ...content } = input;
  return content;
}

/** A mailbox of several devices sends under the name that they share. */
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
