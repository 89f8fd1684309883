/*
 * Checks letters and delivers them, either at once on a client's request or when a scheduled time
 * has come. Both ways lead through `begin`, which marks the draft as `sending`, calls
 * `settings.deliver` and keeps the promise of the outcome under the operation id. The outcome then
 * sets the draft's final state, with a rejected letter becoming an ordinary draft again.
 * `sendLetter` does the work at the mailbox and reports failures of the sending as outcomes rather
 * than throwing them.
 */
import { createMailService } from '../../main/mail/service/mail-service.ts';
import { UnconfirmedDelivery } from '../../main/mail/smtp/smtp-send-error.ts';
import type { PasswordAccount } from '../../shared/accounts/account.ts';
import {
  isBase64,
  isObject,
  isRevision,
  isText,
  isUuid,
  listOf,
  MalformedRequest,
  Refusal,
  readForm,
  textUpTo,
} from '../stand-ins/forms.ts';
import type { Call } from './chapter.ts';
import { type MailConnection, mailConnections, mailLogins } from './connections.ts';
import {
  checkMethodEpoch,
  type Draft,
  type DraftSettings,
  draftIn,
  type Letter,
  MAX_FILES,
  type Message,
  type Outcome,
  sharedDrafts,
} from './draft-records.ts';
import { sendThrough } from './mail-gateway.ts';
import { CLIENT_IDS, type MailSettings } from './mail-settings.ts';
import { checkRecipients } from './recipients.ts';
import type { User } from './users.ts';

const MAX_FILES_BYTES = 20 * 1024 * 1024;

export function readMessage(value: unknown): Message {
  const message = readForm(
    value,
    {
      to: isText,
      cc: isText,
      bcc: isText,
      subject: isText,
      text: isText,
      attachments: listOf(isObject, MAX_FILES),
    },
    {
      bodyDocument: isObject,
      mailSignature: isObject,
      inReplyTo: isText,
      references: listOf(isText, 100),
      displayName: textUpTo(120),
    },
  );
  checkRecipients(message);
  const attachments = message.attachments.map((attachment) =>
    readForm(attachment, { filename: isText, contentBase64: isBase64(0, MAX_FILES_BYTES) }),
  );
  // The limit counts decoded bytes, so `QUJD` adds 3 and not 4. A sum of exactly 20,971,520 bytes
  // still passes.
  const size = attachments.reduce(
    (sum, { contentBase64 }) => sum + Buffer.byteLength(contentBase64, 'base64'),
    0,
  );
  if (size > MAX_FILES_BYTES) throw new MalformedRequest('the attachments are too large');
  return { ...message, attachments };
}

/** Sends a letter from the draft's mailbox. If the service has no sign-in data for it, the letter just counts as sent. */
export async function sendLetter(
  settings: MailSettings,
  { user, connectionId, message }: Letter,
): Promise<Outcome> {
  const connection = mailConnections(user).get(connectionId);
  // Only a known connection in another status is rejected here. A mailbox without a connection
  // goes on, because it may still have an entry in `mailLogins`.
  if (connection && connection.status !== 'connected') return { state: 'rejected' };
  const isGmail = connection?.provider === 'gmail';
  const mail = isGmail ? gmailSender(settings) : settings.mail;
  // A Gmail account is built from the connection, so for Gmail there is always a login and the
  // shortcut below never applies.
  const login = isGmail ? gmailAccount(user, connection) : mailLogins(user).get(connectionId);
  if (!login) return { state: 'sent', receipt: { rejectedCount: 0, sentCopySaved: true } };
  try {
    const result = await sendThrough(mail, login, message as Parameters<typeof sendThrough>[2]);
    const { rejected, sentCopySaved } = result;
    // Refused recipients don't make the letter a failure: if one of three was refused, it is
    // `sent` with a `rejectedCount` of 1.
    return { state: 'sent', result, receipt: { rejectedCount: rejected.length, sentCopySaved } };
  } catch (error) {
    // After an unconfirmed delivery the letter may have gone out. Calling it `rejected` would
    // reopen the draft and invite a second copy.
    return { state: error instanceof UnconfirmedDelivery ? 'uncertain' : 'rejected' };
  }
}

/**
 * The cast through `unknown` turns off the check against `PasswordAccount`, so the compiler won't
 * report members that are missing here.
 */
const gmailAccount = (user: User, { id, email, status, revision }: MailConnection) =>
  ({
    id,
    provider: 'gmail',
    email,
    displayName: email,
    oauth: { clientId: CLIENT_IDS.gmail },
    cloudConnection: { id, ownerId: user.id, status, revision },
  }) as unknown as PasswordAccount;

const gmailSender = ({ sendFromGmail }: MailSettings) =>
  createMailService({
    // Counts every recipient as accepted as soon as `sendFromGmail` resolves; there is no result
    // for single recipients.
    async sendGmail({ email }, { raw, messageId, recipients }) {
      await sendFromGmail(email, raw);
      return { messageId, accepted: recipients, rejected: [], sentCopySaved: true };
    },
  });

/** Sends letters. Each operation id starts only one delivery. */
export function createDeliveries(now: () => number, settings: DraftSettings) {
  // Entries stay after the delivery has ended, so that a late repetition still gets the first
  // outcome.
  const outcomes = new Map<string, { draft: Draft; outcome: Promise<Outcome> }>();

  // Nothing is awaited before the outcome is stored, so two requests with the same operation id
  // can't both start a delivery.
  function begin(user: User, draft: Draft, operationId: string, message: Message): Promise<Outcome> {
    const { connectionId } = draft;
    draft.state = 'sending';
    const outcome = settings.deliver({ user, connectionId, message }).then((end) => {
      // A rejected letter can be sent again, but under a new operation id, since the old one stays
      // tied to its rejection.
      const ended = end.state === 'rejected' ? { state: 'draft' } : { state: end.state, operationId };
      Object.assign(draft, ended, { updatedAt: now() }, end.state === 'sent' && { receipt: end.receipt });
      // The text of a sent letter is no longer needed.
      if (end.state === 'sent') {
        delete draft.ciphertext;
        delete draft.attachmentIds;
      }
      return end;
    });
    outcomes.set(operationId, { draft, outcome });
    return outcome;
  }

  return {
    async send({ user, params, body }: Call) {
      const form = readForm(
        body,
        { baseRevision: isRevision, operationId: isUuid, message: isObject },
        { methodEpoch: isRevision },
      );
      const message = readMessage(form.message);
      // Must come before `draftIn`: on a repeated request the draft is already `sending` or
      // `sent`, and `draftIn` would refuse it.
      const known = outcomes.get(form.operationId);
      if (known && known.draft.id !== params.id) throw new Refusal(409, 'draft_conflict');
      let outcome = known?.outcome;
      if (!outcome) {
        const draft = draftIn('draft', user, params.id, form.baseRevision);
        checkMethodEpoch(user, draft, form.methodEpoch);
        outcome = begin(user, draft, form.operationId, message);
      }
      const end = await outcome;
      const draft = sharedDrafts(user).drafts.get(params.id ?? '');
      if (end.state === 'rejected') throw new Refusal(409, 'draft_send_rejected', { draft });
      return { draft, result: end.state === 'sent' ? end.result : undefined };
    },

    /** Sends all scheduled letters that are due. */
    async sendDue(user: User) {
      const { drafts, jobs } = sharedDrafts(user);
      const due = jobs.filter(({ state, sendAt }) => state === 'pending' && Date.parse(sendAt) <= now());
      const sends = due.map(async (job) => {
        const draft = drafts.get(job.draftId);
        if (!draft) return;
        // Set before anything is awaited, so that an overlapping call of `sendDue` no longer finds
        // the job `pending`.
        job.state = 'sending';
        const end = await begin(user, draft, job.operationId, job.message);
        Object.assign(job, { state: end.state }, end.state === 'sent' && { receipt: end.receipt });
      });
      await Promise.all(sends);
    },
  };
}
