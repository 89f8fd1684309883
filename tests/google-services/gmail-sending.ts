import { fieldAddresses, readHeader } from '../../main/mail/letter/letter-header.ts';
import { isText, MalformedRequest, readForm } from '../stand-ins/forms.ts';
import type { Endpoint } from './chapter.ts';
import type { GmailCall } from './gmail.ts';
import { letterHeaders } from './gmail-letter.ts';
import { GoogleRefusal } from './refusals.ts';

export type SentLetter = { from: string; recipients: string[]; source: Buffer };

/** Gmail delivers to everyone in To, Cc and Bcc, and files the copy in Sent by itself. */
export const sendingEndpoints: Record<string, Endpoint<GmailCall>> = {
  'POST /messages/send': {
    units: 100,
    reply: { id: true, threadId: true, labelIds: true },
    answer({ mailbox, body, deliver }) {
      const form = readForm(body, { raw: isText }, { threadId: isText });
      if (!/^[\w-]+={0,2}$/.test(form.raw)) throw new MalformedRequest('raw is no base64url');
      const source = Buffer.from(form.raw, 'base64url');
      const { recipients, delivered } = readEnvelope(source);
      if (recipients.length === 0) {
        throw new GoogleRefusal(400, 'invalidArgument', 'Recipient address required');
      }
      if (form.threadId !== undefined && mailbox.thread(form.threadId).length === 0) {
        throw new GoogleRefusal(404, 'notFound', 'Requested entity was not found.');
      }
      // The named conversation takes only a letter that also answers it by its headers and its subject.
      const answered = mailbox.answeredThread(letterHeaders(source));
      const threadId = answered === form.threadId ? answered : null;
      const toSelf = recipients.includes(mailbox.email);
      const labelIds = toSelf ? ['SENT', 'INBOX', 'UNREAD'] : ['SENT'];
      const sent = mailbox.receive({ source, labelIds, threadId });
      deliver({ from: mailbox.email, recipients, source: delivered });
      return { id: sent.id, threadId: sent.threadId, labelIds };
    },
  },
};

/** Whom the letter goes to, and what they get: nobody learns of the others in Bcc. */
function readEnvelope(source: Buffer) {
  const end = source.indexOf('\r\n\r\n');
  if (end < 0) throw new MalformedRequest('raw is no letter');
  const section = source.subarray(0, end + 2);
  const header = readHeader(section);
  const named = ['to', 'cc', 'bcc'].flatMap((name) => fieldAddresses(header, name));
  const recipients = new Set(named.flatMap(({ address }) => address.toLowerCase() || []));
  const visible = section.toString('latin1').replace(/^bcc:.*\r\n(?:[ \t].*\r\n)*/gim, '');
  const delivered = Buffer.concat([Buffer.from(visible, 'latin1'), source.subarray(end + 2)]);
  return { recipients: [...recipients], delivered };
}
