import libmime from 'libmime';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { DeliveryResult, SendMessageInput } from '../../../shared/compose/draft.ts';
import { normalizeSenderDisplayName } from '../../../shared/compose/sender-display-name.ts';
import { UserError } from '../../../shared/user-error.ts';
import { findAccount } from '../../accounts/stored-account.ts';
import type { MailProvider, OutgoingMessage } from '../../mail/mail-provider.ts';
import { UnconfirmedDelivery } from '../../mail/smtp/smtp-send-error.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import { accountSenderDisplayName } from '../../settings/sender-names.ts';
import { readAttachmentIds } from '../drafts/attachment-rules.ts';
import { rememberRecipients } from '../drafts/compose-preferences.ts';
import { readDraftSignature } from '../drafts/draft-signature.ts';
import type { PickedAttachments } from '../drafts/picked-attachments.ts';
import { assertNotScheduled, type StoredDraft } from '../drafts/stored-draft.ts';
import { clearContents, type LetterAttachments, readContents } from './letter-attachments.ts';

const GONE = 'Черновик уже отправляется, отправлен или удалён. Обновите список черновиков.';
const UNCONFIRMED =
  'Прошлая отправка не подтверждена. Проверьте папку «Отправленные» перед повторной отправкой.';
/** The page asks before it sends such a letter again. */
const UNCONFIRMED_CODE = 'mail_delivery_unconfirmed';
const NOT_REMOVED = 'Черновик не удалился. Повторная отправка не требуется.';

/** A send that the schedule has started. It keeps its own record of it. */
type ScheduledSend = { senderDisplayName?: string | undefined };

type Dependencies = ProfileStore & {
  mail: Pick<MailProvider, 'sendMessage'>;
  picks: PickedAttachments;
  attachments: LetterAttachments;
  now: () => Date;
};

/** Sends letters, each draft at most once, whatever happens to the program in between. */
export function createLetterSending({ load, mutate, mail, picks, attachments, now }: Dependencies) {
  const sending = new Set<string>();
  /** Accepted for delivery, but still among the drafts. */
  const delivered = new Set<string>();
  const underway = new Set<Promise<DeliveryResult>>();
  const isSending = (draftId: string) => sending.has(draftId) || delivered.has(draftId);

  async function send(input: SendMessageInput, scheduled?: ScheduledSend): Promise<DeliveryResult> {
    const profile = await load();
    const account = findAccount(profile, input.accountId);
    const { draftId } = input;
    if (draftId === undefined) return deliver(input, profile, account);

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
    draft?: StoredDraft,
    scheduled?: ScheduledSend,
  ): Promise<DeliveryResult> {
    const attachmentIds = readAttachmentIds(input.attachmentIds);
    const signature = scheduled ? readDraftSignature(profile, draft?.mailSignature) : input.mailSignature;
    const message: OutgoingMessage = { ...contentOf(input), ...(signature && { mailSignature: signature }) };
    const sender = withSenderName(profile, account, scheduled);
    const files = await readContents(attachments.resolve(attachmentIds, draft, profile));
    let result: DeliveryResult;
    try {
      message.attachments = files.map(({ filename, bytes }) => ({
        filename,
        // Without its type, many programs offer a picture only as a file to save.
        contentType: libmime.detectMimeType(filename),
        content: bytes,
      }));
      result = await handOver(sender, message, scheduled ? undefined : draft?.id, input.isRepeated === true);
    } finally {
      clearContents(files);
    }

    picks.release(attachmentIds);
    if (draft) delivered.add(draft.id);
    const isSettled = await settle(account.id, result.accepted, draft?.id);
    if (isSettled || !draft) return result;
    return { ...result, warning: [result.warning, NOT_REMOVED].filter(Boolean).join(' ') };
  }

  /** A draft that is `recorded` can only be sent again by somebody who knows how this sending ended. */
  async function handOver(
    sender: MailAccount,
    message: OutgoingMessage,
    recorded: string | undefined,
    isRepeated: boolean,
  ): Promise<DeliveryResult> {
    if (recorded !== undefined) await recordSending(recorded, isRepeated);
    try {
      return await mail.sendMessage(sender, message);
    } catch (error) {
      if (error instanceof UnconfirmedDelivery) {
        throw new UserError(error.message, { code: UNCONFIRMED_CODE, cause: error });
      }
      if (recorded !== undefined) await forgetSending(recorded);
      throw error;
    }
  }

  /**
   * Written before the letter leaves, and kept until it is known how the sending ended: whoever sends the draft after
   * a crash or a lost connection is told first.
   */
  async function recordSending(draftId: string, isRepeated: boolean): Promise<void> {
    const isUnconfirmed = await mutate((profile) => {
      const draft = profile.drafts?.find(({ id }) => id === draftId);
      if (!draft) throw new UserError(GONE);
      assertNotScheduled(profile, draftId);
      const mustTell = draft.sendingSince !== undefined && !isRepeated;
      if (mustTell) delete draft.sendingSince;
      else draft.sendingSince = now().toISOString();
      return mustTell;
    });
    // The user is told once. Who sends again after that has looked.
    if (isUnconfirmed) throw new UserError(UNCONFIRMED, { code: UNCONFIRMED_CODE });
  }

  async function forgetSending(draftId: string): Promise<void> {
    await mutate((profile) => {
      const draft = profile.drafts?.find(({ id }) => id === draftId);
      if (draft) delete draft.sendingSince;
    }).catch(() => {
      // The next send will ask without need, which is better than to hide why this one failed.
    });
  }

  /** Removes the sent draft and remembers its recipients. False when the draft is still there. */
  async function settle(accountId: string, accepted: readonly string[], draftId?: string): Promise<boolean> {
    if (draftId === undefined && accepted.length === 0) return true;
    const removeDraft = (profile: ProfileDocument) => {
      profile.drafts = (profile.drafts ?? []).filter(({ id }) => id !== draftId);
    };
    try {
      await mutate((profile) => {
        removeDraft(profile);
        const isKnown = profile.accounts.some(({ id }) => id === accountId);
        if (isKnown && accepted.length > 0) rememberRecipients(profile, accountId, accepted);
      }).catch(() => mutate(removeDraft));
    } catch {
      return false;
    }
    if (draftId !== undefined) delivered.delete(draftId);
    return true;
  }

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
