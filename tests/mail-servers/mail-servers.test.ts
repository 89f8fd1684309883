import { ImapFlow } from 'imapflow';
import { createTransport } from 'nodemailer';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createAccessTokens } from './access-tokens.ts';
import { type Dovecot, type MailUser, startDovecot } from './dovecot.ts';
import { startSmtp } from './smtp.ts';

const anna = { email: 'anna@example.test', password: 'секрет 1' };
const accessTokens = createAccessTokens();
const studio = { email: 'studio@example.test', password: 'secret-2', accessTokens };
let imap: Dovecot;

beforeAll(async () => {
  imap = await startDovecot({ users: [anna, studio], without: ['MOVE'] });
});
afterAll(() => imap.close());

async function openMailbox({ email, ...secret }: MailUser | { email: string; accessToken: string } = studio) {
  const client = new ImapFlow({
    host: imap.host,
    port: imap.port,
    secure: true,
    auth: 'password' in secret ? { user: email, pass: secret.password } : { user: email, ...secret },
    logger: false,
  });
  await client.connect();
  const mailbox = await client.mailboxOpen('INBOX');
  return { client, mailbox, close: () => client.logout() };
}

test.each([{ secure: true }, { secure: false }])(
  'a letter sent from one user over SMTP (implicit TLS: $secure) arrives in the other mailbox',
  async ({ secure }) => {
    await using smtp = await startSmtp({ users: [anna, studio], secure, deliverTo: imap });
    const auth = { user: anna.email, pass: anna.password };
    const transport = createTransport({ host: smtp.host, port: smtp.port, secure, requireTLS: true, auth });
    const before = await openMailbox();
    await before.close();
    const letter = { from: anna.email, to: studio.email, subject: 'Привет', text: 'Как дела?' };

    await transport.sendMail(letter);
    const after = await openMailbox();
    expect(after.mailbox.exists).toBe(before.mailbox.exists + 1);
    const last = await after.client.fetchOne('*', { envelope: true });
    expect(last).toMatchObject({ envelope: { subject: 'Привет' } });
    await after.close();

    smtp.refusedRecipients.add('nobody@example.test');
    await expect(transport.sendMail({ ...letter, to: 'nobody@example.test' })).rejects.toThrow('550');
    smtp.onMessage = 'refuse';
    await expect(transport.sendMail(letter)).rejects.toThrow('554');
    expect(smtp.received).toHaveLength(1);
    smtp.onMessage = 'drop';
    await expect(transport.sendMail(letter)).rejects.toThrow();
    expect(smtp.received).toHaveLength(2);
  },
);

test('a mailbox opens with its password or access token, and no longer with the old ones', async () => {
  const { email, password } = studio;
  const { accessToken } = accessTokens.issue();
  const { accessToken: expired } = accessTokens.issue(0);
  const opens = (user: Parameters<typeof openMailbox>[0]) =>
    openMailbox(user).then(
      ({ close }) => close().then(() => true),
      () => false,
    );
  expect([await opens({ email, password }), await opens({ email, accessToken })]).toEqual([true, true]);
  expect(await opens({ email, accessToken: expired })).toBe(false);
  imap.changeUser({ ...studio, password: 'new' });
  accessTokens.revoke();
  expect([await opens({ email, password }), await opens({ email, accessToken })]).toEqual([false, false]);
  imap.changeUser(studio);
});

test('a replaced mailbox keeps its letters, order and flags under a new UIDVALIDITY', async () => {
  await imap.addMessages(anna.email, 'INBOX', [
    { source: 'Subject: one\r\n\r\n1', read: true, receivedAt: new Date('2020-02-01T10:00:00Z') },
    { source: 'Subject: two\r\n\r\n2', starred: true },
  ]);
  const before = await openMailbox(anna);
  expect(before.client.capabilities.has('UIDPLUS')).toBe(true);
  expect(before.client.capabilities.has('MOVE')).toBe(false);
  await before.close();

  await imap.stop();
  await expect(openMailbox(anna)).rejects.toThrow();
  await imap.renewUidValidity(anna.email, 'INBOX');
  await imap.start();

  const after = await openMailbox(anna);
  const letters = await after.client.fetchAll('1:*', { envelope: true, flags: true, internalDate: true });
  await after.close();
  expect(after.mailbox.uidValidity).not.toBe(before.mailbox.uidValidity);
  expect(letters.map((letter) => [letter.envelope?.subject, letter.flags?.has('\\Seen')])).toEqual([
    ['one', true],
    ['two', false],
  ]);
  expect(letters[0]?.internalDate).toEqual(new Date('2020-02-01T10:00:00Z'));
});
