import type { MessageSummary } from '../shared/mail/message.ts';

/** Returns a message as a listing shows it. */
export function testMessage(uid: number, fields: Partial<MessageSummary> = {}): MessageSummary {
  return {
    id: `a:INBOX:${uid}`,
    accountId: 'a',
    folder: 'INBOX',
    uid,
    uidValidity: '7',
    from: { name: 'Борис', address: 'boris@velmora.test' },
    to: [{ name: 'Анна', address: 'anna@velmora.test' }],
    cc: [],
    subject: `Письмо ${uid}`,
    date: new Date(Date.UTC(2026, 0, 1) + uid * 60_000).toISOString(),
    messageId: `<${uid}@velmora.test>`,
    preview: '',
    read: false,
    starred: false,
    hasAttachments: false,
    size: 0,
    ...fields,
  };
}
