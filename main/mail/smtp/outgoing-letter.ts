import { randomUUID } from 'node:crypto';
import type { SendMailOptions } from 'nodemailer';
import { normalizeComposeDocument } from '../../../shared/compose/compose-document.ts';
import { composeDocumentHtml } from '../../../shared/compose/compose-html.ts';
import { composeDocumentText } from '../../../shared/compose/compose-text.ts';
import { MAX_ATTACHMENT_BYTES, MAX_ATTACHMENTS, MAX_REFERENCES } from '../../../shared/compose/draft.ts';
import { escapeHtmlLines } from '../../../shared/html.ts';
import { matches } from '../../../shared/text.ts';
import { cleanString, fail } from '../../kit/input/mail-input.ts';
import type { OutgoingAttachment, OutgoingMessage } from '../access/mail-access.ts';
import { MAX_LETTER_TEXT, MAX_MESSAGE_BYTES, MAX_SUBJECT } from '../access/mail-limits.ts';
import { type RenderedSignature, renderMessageSignature } from '../letter/render-signature.ts';
import { safeFilename } from '../letter/safe-filename.ts';
import type { DirectAccount } from '../service/direct-account.ts';
import { recipients } from './recipients.ts';
import { bytesAsStream } from './slices.ts';

export type ComposeMail = (options: SendMailOptions & { keepBcc?: boolean }) => Promise<Buffer>;

/** A letter that is ready to be sent. */
export type OutgoingLetter = {
  raw: Buffer;
  messageId: string;
  recipients: string[];
  inReplyTo: string;
};

/** Checks the user's input and builds the message that is both sent and stored. */
export async function buildLetter(
  { composeMail }: { composeMail: ComposeMail },
  account: DirectAccount,
  message: OutgoingMessage,
  keepBcc: boolean,
): Promise<OutgoingLetter> {
  const to = recipients(message.to, 'to', true);
  const cc = recipients(message.cc, 'cc');
  const bcc = recipients(message.bcc, 'bcc');
  const subject = cleanString(message.subject ?? '', 'subject', MAX_SUBJECT, false);
  const body = letterBody(message);
  const attachments = checkedAttachments(message.attachments);
  const inReplyTo = message.inReplyTo === undefined ? '' : cleanString(message.inReplyTo, 'inReplyTo', 1_000);
  const references = conversationIds(message.references);
  const messageId = `<${message.onceAs ?? randomUUID()}@${account.email.slice(account.email.lastIndexOf('@') + 1)}>`;
  const signature = renderMessageSignature(message.mailSignature, messageId);
  const { text, html } = signedBody(body, signature);

  const raw = await composeMail({
    from: { name: account.displayName, address: account.email },
    to,
    cc,
    bcc,
    subject,
    messageId,
    ...(inReplyTo && { inReplyTo }),
    ...(references.length > 0 && { references }),
    text: withMailLineEnds(text),
    ...(html !== undefined && { html: withMailLineEnds(html) }),
    attachments: [
      ...attachments.map(({ content, ...rest }) => ({ ...rest, content: bytesAsStream(content) })),
      ...signature.attachments,
    ],
    newline: 'windows',
    disableFileAccess: true,
    disableUrlAccess: true,
    keepBcc,
  });
  if (raw.length > MAX_MESSAGE_BYTES) return fail('Готовое письмо превышает лимит 30 МБ', 'TOO_LARGE');
  return { raw, messageId, recipients: [...to, ...cc, ...bcc], inReplyTo };
}

/** The library converts the letter's line ends to CRLF, except in parts that it encodes as Base64. */
const withMailLineEnds = (text: string) => text.replace(/\r?\n/g, '\r\n');

type Body = { text: string; html: string | undefined };

function letterBody(message: OutgoingMessage): Body {
  const document = normalizeComposeDocument(message.bodyDocument);
  const text = document ? composeDocumentText(document) : message.text;
  if (typeof text !== 'string' || text.length > MAX_LETTER_TEXT || text.includes('\0')) {
    return fail('Некорректный текст письма');
  }
  return { text, html: document && composeDocumentHtml(document) };
}

/** The body followed by the standard separator and the signature. */
function signedBody({ text, html }: Body, signature: RenderedSignature): { text: string; html?: string } {
  const signedText = signature.text
    ? [text, `-- \n${signature.text}`].filter((part) => part !== '').join('\n\n')
    : text;
  if (!signature.html) return { text: signedText, ...(html !== undefined && { html }) };
  const body = html ?? `<div style="white-space:pre-wrap;">${escapeHtmlLines(text)}</div>`;
  return { text: signedText, html: `${body}<div style="margin-top:16px;">-- <br>${signature.html}</div>` };
}

/** Shortens the references of a very long conversation to its root and the latest messages, including the answered one. */
function conversationIds(references: unknown): string[] {
  if (references === undefined) return [];
  const ids: unknown[] = [references].flat();
  const kept = ids.length > MAX_REFERENCES ? [ids[0], ...ids.slice(1 - MAX_REFERENCES)] : ids;
  return kept.map((id) => cleanString(id, 'references', 1_000));
}

function checkedAttachments(attachments: readonly OutgoingAttachment[] = []): Required<OutgoingAttachment>[] {
  if (attachments.length > MAX_ATTACHMENTS) return fail('Не более 20 вложений');
  const total = attachments.reduce((size, { content }) => size + content.length, 0);
  if (total > MAX_ATTACHMENT_BYTES) return fail('Общий размер вложений не должен превышать 20 МБ');
  return attachments.map(({ filename, contentType, content }) => ({
    filename: safeFilename(filename),
    // With its own content type, an attached letter would be shown as part of this one and be sent with lines of any length.
    contentType: matches(contentType, /^(?!message|multipart)[\w.+-]+\/[\w.+-]+$/i)
      ? contentType
      : 'application/octet-stream',
    content,
  }));
}
