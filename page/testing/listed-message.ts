/*
 * Builds a complete inbox message for tests from its uid, so that a test spells out only the
 * fields it cares about.
 */
import type { MessageSummary } from '../../shared/mail/message.ts';

/**
 * A higher uid is also a later letter: uid 3 is dated three minutes past midnight UTC on 1 January
 * 2026. Overrides go on last and nothing is derived from them, so a changed accountId leaves the
 * id starting with "a".
 */
export function listedMessage(uid: number, change: Partial<MessageSummary> = {}): MessageSummary {
  const person = { name: 'Анна', address: 'anna@example.test' };
  return {
    id: `a:INBOX:${uid}`,
    accountId: 'a',
    folder: 'INBOX',
    uid,
    uidValidity: '7',
    from: person,
    to: [person],
    cc: [],
    subject: `Письмо ${uid}`,
    date: new Date(Date.UTC(2026, 0, 1) + uid * 60_000).toISOString(),
    messageId: `<${uid}@example.test>`,
    preview: 'Текст',
    read: false,
    starred: false,
    hasAttachments: false,
    size: 100,
    ...change,
  };
}
