import { randomUUID } from 'node:crypto';
import { setImmediate } from 'node:timers/promises';
import type { MailAccount } from '../../shared/accounts/account.ts';
import type { DeliveryResult } from '../../shared/compose/draft.ts';
import { matches } from '../../shared/text.ts';
import { errorCode } from '../../shared/user-error.ts';
import { wasNeverConnected } from '../kit/unreached-server.ts';
import { MAX_MESSAGE_BYTES } from '../mail/access/mail-limits.ts';
import type { OutgoingLetter } from '../mail/smtp/outgoing-letter.ts';
import { UnconfirmedDelivery } from '../mail/smtp/smtp-send-error.ts';
import type { AskGmail } from './gmail-client.ts';
import { gmailError, invalidResponse } from './gmail-errors.ts';
import type { BeginOperation } from './gmail-operation.ts';
import { isGmailId } from './gmail-values.ts';

/** An upload counts as silence until Gmail answers, so the limit must leave time for a slow connection. */
const SILENCE_MS = 20_000;
const LARGE_LETTER = 4 * 1024 * 1024;
const LARGE_SILENCE_MS = 120_000;
const SLOWEST_BYTES_PER_MS = 50;

/** Base64 adds a third, and the plain address accepts 5 MB. */
const MAX_PLAIN_LETTER = 3.5 * 1024 * 1024;

/** Divisible by 3, so that the base64 pieces can be joined. */
const PIECE = 192 * 1024;

const UNCONFIRMED: readonly unknown[] = ['GMAIL_API_NETWORK', 'GMAIL_API_RESPONSE'];

/** Sends a composed letter. Gmail stores the copy in Sent by itself. */
export async function sendRawMessage(
  begin: BeginOperation,
  account: MailAccount,
  { raw, messageId, recipients, inReplyTo }: OutgoingLetter,
): Promise<DeliveryResult> {
  if (raw.length === 0 || raw.length > MAX_MESSAGE_BYTES) throw tooLarge();
  const { ask } = await begin(account);
  const threadId = await answeredThread(ask, inReplyTo);
  const isUpload = raw.length > MAX_PLAIN_LETTER;
  const body = isUpload ? uploadBody(raw, threadId) : await plainBody(raw, threadId);
  try {
    const { id } = await ask('/messages/send', {
      method: 'POST',
      query: { fields: 'id', uploadType: isUpload ? 'multipart' : undefined },
      body,
      isUpload,
      silenceMs: timeFor(body.size),
    });
    if (!isGmailId(id)) throw invalidResponse();
  } catch (error) {
    if (errorCode(error) === 'TOO_LARGE') throw refusedForSize(error);
    // The user must check Sent first: sending again could deliver the letter twice.
    if (!UNCONFIRMED.includes(errorCode(error)) || wasNeverConnected(error)) throw error;
    const text = 'Gmail не подтвердил отправку. Проверьте «Отправленные» перед повторной отправкой.';
    throw new UnconfirmedDelivery(text, { code: 'GMAIL_API_SEND_UNCERTAIN', cause: error });
  }
  return { messageId, accepted: recipients, rejected: [], sentCopySaved: true };
}

const refusedForSize = (cause: unknown) =>
  gmailError('Gmail не принял письмо: вместе с вложениями оно больше 25 МБ.', 'TOO_LARGE', cause);
const tooLarge = () => gmailError('Готовое письмо превышает лимит 30 МБ.', 'TOO_LARGE');

const timeFor = (bytes: number) =>
  bytes < LARGE_LETTER ? SILENCE_MS : Math.max(LARGE_SILENCE_MS, bytes / SLOWEST_BYTES_PER_MS);

/** The thread of the answered message, if exactly one message has this Message-ID. */
async function answeredThread(ask: AskGmail, inReplyTo: string): Promise<string | undefined> {
  if (!matches(inReplyTo, /^<[^<>\s]{1,995}>$/)) return undefined;
  const { messages } = await ask('/messages', {
    query: { q: `rfc822msgid:${inReplyTo}`, maxResults: 2, fields: 'messages(threadId)' },
  });
  const found = Array.isArray(messages) && messages.length === 1 ? messages[0]?.threadId : undefined;
  return isGmailId(found) ? found : undefined;
}

/** A multipart body: the thread id as JSON, then the letter unchanged. */
function uploadBody(raw: Buffer, threadId: string | undefined): Blob {
  const boundary = `letter-${randomUUID()}`;
  const part = (type: string) => `--${boundary}\r\nContent-Type: ${type}\r\n\r\n`;
  const metadata = JSON.stringify(threadId === undefined ? {} : { threadId });
  const head = `${part('application/json; charset=UTF-8')}${metadata}\r\n${part('message/rfc822')}`;
  const type = `multipart/related; boundary=${boundary}`;
  return new Blob([head, new Uint8Array(raw), `\r\n--${boundary}--`], { type });
}

/** The letter as base64 in JSON. It is encoded in pieces, because one large text would block the process. */
async function plainBody(raw: Buffer, threadId: string | undefined): Promise<Blob> {
  const head = threadId === undefined ? '{' : `{"threadId":"${threadId}",`;
  const parts = [new Blob([`${head}"raw":"`])];
  for (let at = 0; at < raw.length; at += PIECE) {
    parts.push(new Blob([raw.toString('base64url', at, at + PIECE)]));
    await setImmediate();
  }
  return new Blob([...parts, '"}']);
}
