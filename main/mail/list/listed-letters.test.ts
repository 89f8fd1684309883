/*
 * Checks that repeated lists of a folder stay correct although the service caches letters between
 * them. Real Dovecot servers cover ordinary changes, the amount of data read and a restored
 * backup. Scripted servers give answers that a real one rarely would, such as a constant change
 * counter or a missing row. Each test lists through one service several times, because the first
 * list merely fills the cache.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { startDovecot } from '../../../tests/mail-servers/dovecot.ts';
import { startScriptedImap } from '../../../tests/mail-servers/scripted-imap.ts';
import { testAccount } from '../../../tests/test-account.ts';
import { createMailService } from '../service/mail-service.ts';

const user = { email: 'anna@velmora.test', password: 'secret' };
const letter = (subject: string) => ({
  source: `From: <boris@velmora.test>\r\nSubject: ${subject}\r\n\r\nТекст\r\n`,
});

// Without these extensions there is no change counter to compare, so the list has to notice
// changes by asking for the flags again.
test.each([
  { server: 'counts its changes', without: [] },
  { server: "doesn't", without: ['CONDSTORE', 'QRESYNC'] as const },
])(
  'a repeated list is up to date and loads only the headers of new letters, if the server $server',
  async ({ without }) => {
    await using server = await startDovecot({ users: [user], without });
    await server.addMessages(user.email, 'INBOX', ['1', '2', '3'].map(letter));
    const account = testAccount(user, server);
    const mail = createMailService();
    // Changes are made through a second service, so that the first has to learn of them from the
    // server.
    const other = createMailService();
    const list = async () => {
      const verifyMessages = [{ accountId: account.id, folder: 'INBOX', uid: 1, uidValidity }];
      const options = { folder: 'INBOX', headersOnly: true, limit: 2, verifyMessages };
      const { messages, observed } = await mail.listMessages(account, options);
      // Later calls verify letter 1 with the UIDVALIDITY of the list before, which is why it first
      // appears in the second list.
      uidValidity = messages[0]?.uidValidity ?? '';
      return [
        ...messages.map(({ subject, read }) => `${subject} ${read}`),
        ...(observed ?? []).map(({ uid, ...state }) => `${uid} ${'missing' in state || state.read}`),
      ];
    };
    let uidValidity = '';
    expect(await list()).toEqual(['3 false', '2 false']);
    expect(await list()).toEqual(['3 false', '2 false', '1 false']);
    // Letter 2 is on the page of two, while letter 1 is outside it and merely verified, so both
    // ways of refreshing flags are covered.
    await other.updateFlags(account, { folder: 'INBOX', uid: 2, read: true });
    await other.updateFlags(account, { folder: 'INBOX', uid: 1, read: true });
    expect(await list()).toEqual(['3 false', '2 true', '1 true']);
    expect(await list()).toEqual(['3 false', '2 true', '1 true']);
    await other.batchMessages(account, { folder: 'INBOX', uids: [3], action: 'trash' });
    // Letter 1 has moved onto the page and isn't reported a second time as a verified letter.
    expect(await list()).toEqual(['2 true', '1 true']);
    await server.addMessages(user.email, 'INBOX', [letter('4')]);
    expect(await list()).toEqual(['4 false', '2 true', '1 true']);

    // The server logs the amount of data read when a connection ends.
    await mail.testConnection(account).catch(() => {});
    // Six lists need four headers: letters 3 and 2 at first, letter 1 once it moves onto the page,
    // and letter 4 after it arrives. The log is written with some delay, hence the waiting.
    await vi.waitFor(async () => expect(await server.log()).toContain('hdr_count=4 '));
  },
);

test('with a constant change counter, a changed flag is hidden for at most five minutes, and a new letter never', async () => {
  // Real timers keep running, because the connection to the server depends on them.
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  // The replies read these variables at each request, so assigning to them changes the letter on
  // the server.
  let [subject, flags, day] = ['Старое', '', '01'];
  const row = (items: string) =>
    `* 1 FETCH (UID 1 FLAGS (${flags}) INTERNALDATE "${day}-Jan-2026 10:00:00 +0000"${items})\n$ OK`;
  // The full row, for a first load or an unknown letter. A request without headers gets just the
  // flags and the arrival time.
  const whole = () => row(` RFC822.SIZE 9 BODY[HEADER.FIELDS (SUBJECT)] "Subject: ${subject}"`);
  // Counter, letter count and next UID never change, so the cache sees the same version throughout
  // and just the passing of time can make it ask again.
  await using server = await startScriptedImap({
    SELECT: '* 1 EXISTS\n* OK [UIDVALIDITY 1] ok\n* OK [UIDNEXT 2] ok\n* OK [HIGHESTMODSEQ 1] ok\n$ OK',
    'FETCH 1:1': (command) => (command.includes('HEADER') ? whole() : row('')),
    'UID FETCH 1': whole,
  });
  const account = testAccount(user, server);
  const mail = createMailService();
  const list = async () => {
    const { messages } = await mail.listMessages(account, {
      folder: 'INBOX',
      headersOnly: true,
    });
    return messages.map(({ subject, read }) => [subject, read]);
  };
  expect(await list()).toEqual([['Старое', false]]);
  flags = '\\Seen';
  // Exactly the time for which an unchanged version is trusted.
  vi.setSystemTime(Date.now() + 5 * 60_000);
  expect(await list()).toEqual([['Старое', true]]);
  // The UID stays 1, so the new arrival day alone shows that this is another letter. It is still
  // read, because `flags` wasn't reset.
  [subject, day] = ['Совсем другое', '02'];
  vi.setSystemTime(Date.now() + 5 * 60_000);
  expect(await list()).toEqual([['Совсем другое', true]]);
});

test('letters of another server replace cached ones with the same UIDs', async () => {
  const mail = createMailService();
  // Both servers report the same UIDVALIDITY, counts and change counter, so a cached row of the
  // first would fit the second if the cache didn't tell servers apart.
  for (const subject of ['Старое', 'Новое']) {
    await using server = await startScriptedImap({
      SELECT: '* 1 EXISTS\n* OK [UIDVALIDITY 1] ok\n* OK [UIDNEXT 2] ok\n* OK [HIGHESTMODSEQ 5] ok\n$ OK',
      'FETCH 1:1': () => {
        const header = `Subject: ${subject}`;
        return `* 1 FETCH (UID 1 FLAGS () RFC822.SIZE 9 BODY[HEADER.FIELDS (SUBJECT)] "${header}")\n$ OK`;
      },
    });
    const account = testAccount(user, server);
    const list = () => mail.listMessages(account, { folder: 'INBOX', headersOnly: true });
    // The second list may come from the cache and must show the same letter.
    for (let time = 0; time < 2; time += 1) expect((await list()).messages[0]?.subject).toBe(subject);
  }
});

test('a letter missing from one answer is in the next list', async () => {
  const row = (uid: number) =>
    `* ${uid} FETCH (UID ${uid} FLAGS () RFC822.SIZE 9 BODY[HEADER.FIELDS (SUBJECT)] "Subject: ${uid}")\n`;
  // The first answer leaves out letter 1 of the range 1:2; the second is complete and is repeated
  // from then on.
  const replies = [row(2), row(1) + row(2)];
  await using server = await startScriptedImap({
    SELECT: '* 2 EXISTS\n* OK [UIDVALIDITY 1] ok\n* OK [UIDNEXT 3] ok\n* OK [HIGHESTMODSEQ 5] ok\n$ OK',
    'FETCH 1:2': () => `${replies.length > 1 ? replies.shift() : replies[0]}$ OK`,
    'UID FETCH 1': `${row(1)}$ OK`,
  });
  const mail = createMailService();
  const list = async () => {
    const options = { folder: 'INBOX', headersOnly: true };
    return (await mail.listMessages(testAccount(user, server), options)).messages.map(({ uid }) => uid);
  };
  // One row for a range of two isn't kept as the newest page. The second list therefore asks again
  // although the version is the same, and then fetches letter 1 by its UID.
  expect([await list(), await list()]).toEqual([[2], [2, 1]]);
});

test('after a server is restored from a backup, the list shows new letters even if the counts are the same', async () => {
  await using server = await startDovecot({ users: [user] });
  await server.addMessages(user.email, 'INBOX', [letter('old')]);
  const mail = createMailService();
  const list = async () => {
    const options = { folder: 'INBOX', headersOnly: true };
    return (await mail.listMessages(testAccount(user, server), options)).messages.map(
      ({ subject }) => subject,
    );
  };
  // Caches the old letter, so that the later lists build on known data.
  await list();
  await server.backUp(user.email);
  // Different arrival times let the cache tell "new" from "lost", which can have the same UID
  // after the restore.
  const receivedAt = (minute: number) => new Date(Date.UTC(2026, 5, 1, 10, minute));
  await server.addMessages(user.email, 'INBOX', [{ ...letter('lost'), receivedAt: receivedAt(1) }]);
  expect(await list()).toEqual(['lost', 'old']);
  // The restore removes "lost", and "new" then brings the folder back to two letters. Matching
  // counts would make the cached page look current, so the cache also relies on the ended
  // connection.
  await server.restore(user.email);
  await server.addMessages(user.email, 'INBOX', [{ ...letter('new'), receivedAt: receivedAt(2) }]);
  expect(await list()).toEqual(['new', 'old']);
});
