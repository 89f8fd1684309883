/*
 * Accepts letters for sending, either as base64url in a JSON body or as a multipart upload, and
 * brings both to the same `send`. That function reads the recipients from the headers, settles the
 * conversation, stores the sender's copy and then hands the letter over for delivery. The stored
 * copy keeps its Bcc field, the delivered one loses it. All refusals come before the copy is
 * stored, so a refused letter leaves no trace in the mailbox.
 */
import { fieldAddresses, readHeader } from '../../main/mail/letter/letter-header.ts';
import { isText, MalformedRequest, readForm } from '../stand-ins/forms.ts';
import type { Chapter, Endpoint } from './chapter.ts';
import type { GmailCall } from './gmail.ts';
import { letterHeaders } from './gmail-letter.ts';
import { GMAIL_SCOPE } from './grants.ts';
import { GoogleRefusal } from './refusals.ts';

/** Longer requests must use the upload address. */
const MAX_PLAIN_BYTES = 5 * 1024 * 1024;
const MAX_UPLOAD_BYTES = 35 * 1024 * 1024;

/**
 * `from` is the address of the mailbox, whatever the From field says. The recipients are in lower
 * case, each listed once.
 */
export type SentLetter = { from: string; recipients: string[]; source: Buffer };

/** Gmail delivers to everyone in To, Cc and Bcc, and saves the copy in Sent itself. */
export const sendingEndpoints: Record<string, Endpoint<GmailCall>> = {
  'POST /messages/send': {
    units: 100,
    reply: { id: true, threadId: true, labelIds: true },
    answer({ mailbox, body, deliver }) {
      const form = readForm(body, { raw: isText }, { threadId: isText });
      if (!/^[\w-]+={0,2}$/.test(form.raw)) throw new MalformedRequest('raw is no base64url');
      // The limit applies to the encoded text. As four characters carry three bytes, 5,242,880
      // characters hold a letter of at most 3,932,160 bytes.
      if (form.raw.length > MAX_PLAIN_BYTES) throw new GoogleRefusal(413, 'uploadTooLarge');
      // Without a thread id the letter begins a new conversation. Passing undefined on would let
      // `send` pick one by the headers.
      return send({ mailbox, deliver }, Buffer.from(form.raw, 'base64url'), form.threadId ?? null);
    },
  },
};

/** Accepts letters of any size in their original form, after a part with the other fields in JSON. */
export const uploadChapter: Chapter<GmailCall> = {
  base: 'https://gmail.googleapis.com/upload',
  scopes: [GMAIL_SCOPE],
  endpoints: {
    'POST /gmail/v1/users/me/messages/send': {
      units: 100,
      parameters: ['uploadType'],
      reply: { id: true, threadId: true, labelIds: true },
      answer({ mailbox, deliver, body, headers, query }) {
        const [, boundary] =
          /^multipart\/related; boundary="?([\w-]+)"?$/.exec(headers.get('content-type') ?? '') ?? [];
        if (query.get('uploadType') !== 'multipart' || !boundary || !(body instanceof Uint8Array)) {
          throw new MalformedRequest('no upload of two parts');
        }
        // Counts the whole body, including the JSON part and the boundaries.
        if (body.length > MAX_UPLOAD_BYTES) throw new GoogleRefusal(413, 'uploadTooLarge');
        const { metadata, source } = readUpload(Buffer.from(body), boundary);
        return send(
          { mailbox, deliver },
          source,
          readForm(metadata, {}, { threadId: isText }).threadId ?? null,
        );
      },
    },
  },
};

function readUpload(body: Buffer, boundary: string): { metadata: unknown; source: Buffer } {
  // Both part headers are compared literally, so another order, spelling or additional field makes
  // the upload malformed.
  const [json, letter] = ['application/json; charset=UTF-8', 'message/rfc822'].map(
    (type) => `--${boundary}\r\nContent-Type: ${type}\r\n\r\n`,
  ) as [string, string];
  const end = `\r\n--${boundary}--`;
  const middle = body.indexOf(`\r\n${letter}`);
  if (!body.subarray(0, json.length).equals(Buffer.from(json)) || middle < 0 || !body.includes(end, middle)) {
    throw new MalformedRequest('the parts of the upload');
  }
  // The 2 skips the line break before the second boundary. The letter runs to the last closing
  // boundary, so the same characters inside it don't cut it short.
  return {
    metadata: JSON.parse(body.subarray(json.length, middle).toString()),
    source: body.subarray(middle + 2 + letter.length, body.lastIndexOf(end)),
  };
}

/** Sends a letter. With undefined Gmail chooses the conversation; null begins a new one. */
export function send(
  { mailbox, deliver }: Pick<GmailCall, 'mailbox' | 'deliver'>,
  source: Buffer,
  wanted?: string | null,
): { id: string; threadId: string; labelIds: string[] } {
  const { recipients, delivered } = readEnvelope(source);
  if (recipients.length === 0) {
    throw new GoogleRefusal(400, 'invalidArgument', 'Recipient address required');
  }
  if (wanted && mailbox.thread(wanted).length === 0) {
    throw new GoogleRefusal(404, 'notFound', 'Requested entity was not found.');
  }
  // A letter joins the named conversation only if its headers and subject also answer it.
  const answered = mailbox.answeredThread(letterHeaders(source));
  // If "a" is wanted and the headers answer "a", the letter joins it. If they answer "b" or
  // nothing, the result is null and a new conversation begins, as it does when null is wanted.
  const threadId = wanted === undefined || answered === wanted ? answered : null;
  // A letter to oneself is stored once, as both sent and newly arrived.
  const toSelf = recipients.includes(mailbox.email);
  const labelIds = toSelf ? ['SENT', 'INBOX', 'UNREAD'] : ['SENT'];
  const sent = mailbox.receive({ source, labelIds, threadId });
  deliver({ from: mailbox.email, recipients, source: delivered });
  return { id: sent.id, threadId: sent.threadId, labelIds };
}

/** Returns the recipients and the letter as they receive it, without Bcc. */
function readEnvelope(source: Buffer) {
  const end = source.indexOf('\r\n\r\n');
  if (end < 0) throw new MalformedRequest('raw is no letter');
  // The first break of the empty line stays with the header, so that a Bcc field in last place
  // still ends in the break that the removal below looks for.
  const section = source.subarray(0, end + 2);
  const header = readHeader(section);
  const named = ['to', 'cc', 'bcc'].flatMap((name) => fieldAddresses(header, name));
  const recipients = new Set(named.flatMap(({ address }) => address.toLowerCase() || []));
  // Continuation lines of a folded Bcc go with it. Latin-1 in both directions keeps all other
  // bytes unchanged.
  const visible = section.toString('latin1').replace(/^bcc:.*\r\n(?:[ \t].*\r\n)*/gim, '');
  const delivered = Buffer.concat([Buffer.from(visible, 'latin1'), source.subarray(end + 2)]);
  return { recipients: [...recipients], delivered };
}
