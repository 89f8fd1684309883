/*
 * Pages through three mailboxes on a real Dovecot server and checks that no message is lost or
 * repeated while new mail keeps arriving. The server is filled once and shared by both rows, so
 * letters added in the first row are still there in the second. These are left out of the count by
 * their subject.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { CursorListing, ListCursor, MailListQuery } from '../../shared/mail/listing.ts';
import { type Dovecot, startDovecot } from '../../tests/mail-servers/dovecot.ts';
import { validateAccount } from '../accounts/mail-account.ts';
import { createMailService } from '../mail/service/mail-service.ts';
import { listCursorPage } from './cursor-page.ts';

const users = ['anna', 'boris', 'vera'].map((name) => ({ email: `${name}@velmora.test`, password: 'p' }));
let imap: Dovecot;
beforeAll(async () => {
  imap = await startDovecot({ users });
  // The mailboxes run out at different times, so later pages draw on fewer of them. One folder
  // each makes 150 + 70 + 10 = 230 messages, two make 460.
  const counts = [150, 70, 10];
  for (const [index, { email }] of users.entries()) {
    for (const folder of ['INBOX', 'Отчёты']) {
      const messages = Array.from({ length: counts[index] ?? 0 }, (_, day) =>
        letter(`${folder} ${day}`, day),
      );
      await imap.addMessages(email, folder, messages);
    }
  }
});
afterAll(() => imap.close());

/**
 * The subject is an encoded word because headers must be ASCII. The arrival time equals the Date
 * header, so both give the same order.
 */
function letter(subject: string, day: number) {
  const date = new Date(Date.UTC(2026, 0, 1 + day));
  const headers = [`Subject: =?utf-8?B?${Buffer.from(subject).toString('base64')}?=`, 'From: a@b.test'];
  const source = [...headers, `Date: ${date.toUTCString()}`, '', 'Текст'].join('\r\n');
  return { source, receivedAt: date };
}

test.each([
  { allFolders: false, expected: 230 },
  { allFolders: true, expected: 460 },
])(
  'every message of three mailboxes is listed once while mail arrives (all folders: $allFolders)',
  async (row) => {
    const server = { host: imap.host, port: imap.port, secure: true };
    const accounts = users.map((user, index) =>
      validateAccount({ ...user, id: `a${index}`, imap: server, smtp: server }),
    );
    const query: MailListQuery = { allFolders: row.allFolders };
    const listed: string[] = [];
    let cursor: ListCursor = {};
    let page: CursorListing;
    do {
      // A new service for each page means that the position is carried over by the cursor alone.
      page = await listCursorPage(createMailService(), accounts, { ...query, cursor });
      // A mailbox that failed would otherwise show up only as a wrong total at the end.
      expect(page.errors).toEqual([]);
      const dates = page.messages.map(({ date }) => Date.parse(date));
      expect(dates).toEqual(dates.toSorted((one, other) => other - one));
      listed.push(...page.messages.filter(({ subject }) => subject !== 'Новое').map(({ id }) => id));
      // Day 400 is later than all the original letters, so each addition goes to the top of the
      // list and would shift pages counted from there.
      await imap.addMessages('anna@velmora.test', 'INBOX', [letter('Новое', 400)]);
      cursor = page.nextCursor;
    } while (page.hasMore);
    // The length reveals lost messages and the set reveals repeated ones; one of each would leave
    // the length unchanged.
    expect(listed).toHaveLength(row.expected);
    expect(new Set(listed).size).toBe(row.expected);
  },
);
