import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { DeliveryResult, DraftInput, SendMessageInput } from '../../../shared/compose/draft.ts';
import { normalizeSenderDisplayName } from '../../../shared/compose/sender-display-name.ts';
import { UserError } from '../../../shared/user-error.ts';
import { findAccount } from '../../accounts/stored-account.ts';
import { derivedUuid } from '../../kit/derived-uuid.ts';
import type { Delivery, MailProvider, OutgoingMessage } from '../../mail/mail-provider.ts';
import { UnconfirmedDelivery } from '../../mail/smtp/smtp-send-error.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import { accountSenderDisplayName } from '../../settings/sender-names.ts';
import { readAttachmentIds } from '../drafts/attachment-rules.ts';
import { rememberRecipients } from '../drafts/compose-preferences.ts';
import { readDraftSignature } from '../drafts/draft-signature.ts';
import type { PickedAttachments } from '../drafts/picked-attachments.ts';
import {
  assertNotScheduled,
  dropDraft,
  type StoredDraft,
  UNCONFIRMED_CODE,
  unconfirmedSending,
} from '../drafts/stored-draft.ts';
import { clearContents, type LetterAttachments, readContents } from './letter-attachments.ts';
import { NO_SENT_COPY, type SentCopies } from './sent-copies.ts';

const GONE = 'Черновик уже отправляется, отправлен или удалён. Обновите список черновиков.';
const NOT_REMOVED = 'Черновик не удалился. Повторная отправка не требуется.';

/** A send that the schedule has started. */
type ScheduledSend = { senderDisplayName?: string | undefined; signal?: AbortSignal };

type Dependencies = ProfileStore & {
  mail: Pick<MailProvider, 'sendMessage'>;
  picks: PickedAttachments;
  attachments: LetterAttachments;
  sentCopies: SentCopies;
  saveDraft: (input: DraftInput) => Promise<{ id: string }>;
  now: () => Date;
};

/**
 * Sends letters, each at most once, whatever happens to the program in between. A letter is a stored draft until the
 * server has taken it, and from the same moment on a copy that waits for the Sent folder.
 */
export function createLetterSending(dependencies: Dependencies) {
  const { load, mutate, mail, picks, attachments, sentCopies, saveDraft, now } = dependencies;
  const sending = new Set<string>();
  /** Accepted for delivery, but still among the drafts. */
  const delivered = new Set<string>();
  /**
   * Drafts whose user has learned that the last sending may have succeeded. Who sends again after that has looked. It
   * is not written down: a program that ends before the answer is on the screen has told nobody.
   */
  const told = new Set<string>();
  const underway = new Set<Promise<DeliveryResult>>();
  const isSending = (draftId: string) => sending.has(draftId) || delivered.has(draftId);

  async function send(input: SendMessageInput, scheduled?: ScheduledSend): Promise<DeliveryResult> {
    const draftId = input.draftId ?? (await saveDraft(input)).id;
    const profile = await load();
    const account = findAccount(profile, input.accountId);
    if (!scheduled) assertNotScheduled(profile, draftId);
    const draft = profile.drafts?.find(({ id }) => id === draftId);
    if (!draft || isSending(draftId)) throw new UserError(GONE);
    sending.add(draftId);
    try {
      return await deliver(input, profile, account, draft, scheduled);
    } finally {
      sending.delete(draftId);
    }
  }

  async function deliver(
    input: SendMessageInput,
    profile: ProfileDocument,
    account: MailAccount,
    draft: StoredDraft,
    scheduled?: ScheduledSend,
  ): Promise<DeliveryResult> {
    const attachmentIds = readAttachmentIds(input.attachmentIds);
    const signature = scheduled ? readDraftSignature(profile, draft.mailSignature) : input.mailSignature;
    const message: OutgoingMessage = {
      ...contentOf(input),
      ...(signature && { mailSignature: signature }),
      // Who knows that it may have left and wants another one sends a letter of its own.
      ...(!input.isRepeated && { onceAs: derivedUuid(draft.continues?.id ?? draft.id) }),
      ...(scheduled && { isUnattended: true }),
    };
    const sender = withSenderName(profile, account, scheduled);
    const files = await readContents(attachments.resolve(attachmentIds, draft, profile));
    let delivery: Delivery;
    try {
      const { default: libmime } = await import('libmime');
      message.attachments = files.map(({ filename, bytes }) => ({
        filename,
        // Without its type, many programs offer a picture only as a file to save.
        contentType: libmime.detectMimeType(filename),
        content: bytes,
      }));
      await recordSending(draft.id, { isScheduled: scheduled !== undefined, isRepeated: input.isRepeated });
      delivery = await handOver(sender, message, draft.id, scheduled?.signal);
    } finally {
      clearContents(files);
    }

    picks.release(attachmentIds);
    delivered.add(draft.id);
    return settle(sender, delivery, draft.id);
  }

  async function handOver(
    sender: MailAccount,
    message: OutgoingMessage,
    draftId: string,
    signal?: AbortSignal,
  ): Promise<Delivery> {
    try {
      return await mail.sendMessage(sender, message, signal);
    } catch (error) {
      if (error instanceof UnconfirmedDelivery) {
        throw new UserError(error.message, { code: UNCONFIRMED_CODE, cause: error });
      }
      await forgetSending(draftId);
      throw error;
    }
  }

  /**
   * Written before the letter leaves, and kept until it is known how the sending ended: whoever sends the draft after
   * a crash or a lost connection is told first.
   */
  async function recordSending(
    draftId: string,
    { isScheduled, isRepeated }: { isScheduled: boolean; isRepeated: boolean | undefined },
  ): Promise<void> {
    const isUnconfirmed = await mutate((profile) => {
      const draft = profile.drafts?.find(({ id }) => id === draftId);
      if (!draft) throw new UserError(GONE);
      if (!isScheduled) assertNotScheduled(profile, draftId);
      const mustTell = draft.sendingSince !== undefined && isRepeated !== true && !told.has(draftId);
      if (!mustTell) draft.sendingSince = now().toISOString();
      return mustTell;
    });
    if (!isUnconfirmed) return void told.delete(draftId);
    told.add(draftId);
    throw unconfirmedSending();
  }

  async function forgetSending(draftId: string): Promise<void> {
    await mutate((profile) => {
      const draft = profile.drafts?.find(({ id }) => id === draftId);
      if (draft) delete draft.sendingSince;
    }).catch(() => {
      // The next send will ask without need, which is better than to hide why this one failed.
    });
  }

  /** The letter has left: its copy takes the place of its draft, and nothing that fails here is a failed sending. */
  async function settle(sender: MailAccount, delivery: Delivery, draftId: string): Promise<DeliveryResult> {
    const { copy, ...result } = delivery;
    const isReplaced = await replaceDraft(sender.id, delivery, draftId);
    const isFiled = !copy || (await sentCopies.fileNow(sender, copy));
    // A draft that could not be replaced is the user's only copy until the server has one.
    const isRemoved = isReplaced || (isFiled && (await removeDraft(draftId, delivery)));
    if (isRemoved) delivered.delete(draftId);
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
    const written: string[] = [];
    const change = async (profile: ProfileDocument) => {
      dropDraft(profile, draftId, accepted);
      if (!profile.accounts.some(({ id }) => id === accountId)) return;
      if (accepted.length > 0) rememberRecipients(profile, accountId, accepted);
      if (copy) await sentCopies.keep(profile, accountId, copy, written);
    };
    return succeeds(mutate(change, () => attachments.discard(written)));
  }

  const removeDraft = (draftId: string, { accepted }: Delivery) =>
    succeeds(mutate((profile) => dropDraft(profile, draftId, accepted)));

  return {
    send(...letter: Parameters<typeof send>): Promise<DeliveryResult> {
      const work = send(...letter);
      underway.add(work);
      const end = () => underway.delete(work);
      work.then(end, end);
      return work;
    },
    /** Settles when no letter is on its way any more. */
    async settled(): Promise<void> {
      await Promise.allSettled(underway);
    },
    isSending,
    /** The draft is gone by another way. */
    forget: (draftId: string) => void delivered.delete(draftId),
  };
}

function succeeds(work: Promise<unknown>): Promise<boolean> {
  return work.then(
    () => true,
    () => false,
  );
}

function contentOf(input: SendMessageInput): OutgoingMessage {
  const { accountId, draftId, attachmentIds, revision, mailSignature, isRepeated, ...content } = input;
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
