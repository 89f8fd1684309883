/*
 * Pins down the values by which stored data finds its mailbox again, then checks which account
 * changes keep that link. The first two tests compare with literal digests and keys, because
 * values computed by the same code would follow any change unnoticed. The others derive a stored
 * identity from one account and ask whether a changed account still matches it.
 */
import { expect, test } from 'vitest';
import type { CloudConnection, MailAccount } from '../../shared/accounts/account.ts';
import { mailboxIdentity, mailboxKey, matchesMailboxIdentity, reminderMailbox } from './mailbox-identity.ts';

const imap = { host: 'imap.yandex.ru', port: 993, secure: true };
/**
 * The capital in the address is intended: the identity keeps the login as typed, while the mailbox
 * key puts `email` in lower case and leaves `username` alone.
 */
const password: MailAccount = {
  id: 'a',
  provider: 'custom',
  email: 'Anna@velmora.test',
  displayName: 'Анна',
  username: 'Anna@velmora.test',
  password: 'secret',
  imap: { host: 'imap.velmora.test', port: 993, secure: true },
  smtp: { host: 'smtp.velmora.test', port: 465, secure: true },
};
const yandex: MailAccount = {
  ...password,
  provider: 'yandex',
  email: 'anna@yandex.ru',
  username: 'anna@yandex.ru',
  imap,
};
const connection: CloudConnection = { id: 'c', ownerId: 'o', status: 'connected', revision: 1 };

// The commands above the digests show the exact JSON that is hashed. A changed order, type or
// spacing would give a different digest, and stored copies would no longer match.
test('the identity equals the one computed by the sync service', () => {
  // printf '["Anna@velmora.test","imap.velmora.test",993,true]' | sha256sum
  expect(mailboxIdentity(password)).toBe('0dda92c370982d20845d1019c7c0e6a6c26c782b8ac8bd8a27880ca1d3de3260');
  const gmail = { ...password, provider: 'gmail', password: undefined, oauth: { clientId: 'x' } } as const;
  // printf '["Anna@velmora.test","imap.velmora.test",993,true,"gmail-api","o","c"]' | sha256sum
  expect(mailboxIdentity({ ...gmail, cloudConnection: connection })).toBe(
    '021a18fafa7f390b4c5ade8bcb71224f3b0cf7d9c2a06b5cd926a7d0ae562625',
  );
  // Has no `archiveMailboxId`. Inside an array `JSON.stringify` writes undefined as null, hence
  // the null in the command.
  const managed = { id: 'a', provider: 'custom', email: 'a@b', displayName: '' } as const;
  // printf '["managed-imap","o","c",null]' | sha256sum
  expect(mailboxIdentity({ ...managed, cloudConnection: connection })).toBe(
    '3abb8e0ed37c51ea88528f6ea704f84050a01a8389c98ee2a20a3a8e7dc3def8',
  );
});

/** These values come from profiles of earlier versions. */
test('keys in stored profiles stay valid', () => {
  const outlook: MailAccount = {
    ...password,
    provider: 'outlook',
    password: undefined,
    oauth: { clientId: 'x' },
    cloudConnection: { ...connection, methodEpoch: 2 },
  };
  // Compared as text, so the order of `BINDING_FIELDS` is part of the format. Without a connection
  // its ids are absent, but `methodEpoch` still appears as 0.
  expect(mailboxKey(password)).toBe(
    '{"accountId":"a","provider":"custom","email":"anna@velmora.test","methodEpoch":0,"imapHost":"imap.velmora.test","imapPort":993,"imapSecure":true,"username":"Anna@velmora.test"}',
  );
  expect(mailboxKey(outlook)).toBe(
    '{"accountId":"a","provider":"outlook","email":"anna@velmora.test","connectionId":"c","ownerId":"o","methodEpoch":2,"imapHost":"imap.velmora.test","imapPort":993,"imapSecure":true,"username":"Anna@velmora.test"}',
  );
  // Unlike the mailbox key, this digest covers the address as typed, so `Anna@` and `anna@` give
  // different values.
  expect(reminderMailbox(password)).toBe('166e4884e788640cc899879ebff1d35cdb0aa2ba40b256183fb6766a2769c127');
  expect(reminderMailbox(outlook)).toBe('cd25ac2b406bf81b1e4ca6beaea709d34266e54e7b5fc523f884e6630c6e0baf');
});

// Password and display name aren't part of the identity. The other Yandex server and the short
// login match because `mailboxNames` lists those variants for a personal Yandex account; port 143
// matches none of them.
test.each<{ change: string; now: MailAccount; same: boolean }>([
  { change: 'a new password and name', now: { ...yandex, password: 'new', displayName: 'Аня' }, same: true },
  {
    change: 'the other Yandex server',
    now: { ...yandex, imap: { ...imap, host: 'imap.yandex.com' } },
    same: true,
  },
  { change: 'the short Yandex login', now: { ...yandex, username: 'anna' }, same: true },
  { change: 'another login', now: { ...yandex, username: 'boris' }, same: false },
  { change: 'another server', now: { ...yandex, imap: { ...imap, host: 'imap.velmora.test' } }, same: false },
  { change: 'another port', now: { ...yandex, imap: { ...imap, port: 143 } }, same: false },
])('after $change the stored copy belongs to the mailbox: $same', ({ now, same }) => {
  expect(matchesMailboxIdentity(now, mailboxIdentity(yandex))).toBe(same);
});

test('a mailbox that the sync service took over keeps the copy of its password account', () => {
  const stored = mailboxIdentity(password);
  const managed = (archiveMailboxId?: string, imapHost = 'imap.velmora.test'): MailAccount => ({
    id: 'a',
    provider: 'custom',
    email: 'Anna@velmora.test',
    displayName: 'Анна',
    cloudConnection: {
      ...connection,
      ...(archiveMailboxId !== undefined && { archiveMailboxId }),
      imapServers: { imapHost, smtpHost: 'smtp.velmora.test', smtpPort: 465 },
    },
  });
  // The identity as the service computes it, from the lowercase login on the same server.
  const inSmallLetters = mailboxIdentity(password, 'anna@velmora.test');
  expect(matchesMailboxIdentity(managed(stored), stored)).toBe(true);
  // The archive id differs from the stored value here. It equals the digest of the lowercase
  // address with the connection's IMAP host, port 993 and TLS, and this confirms the server, so
  // the address as typed is accepted too.
  expect(matchesMailboxIdentity(managed(inSmallLetters), stored)).toBe(true);
  // With another host the recomputed digest no longer equals the archive id, so the spelling with
  // the capital isn't added.
  expect(matchesMailboxIdentity(managed(inSmallLetters, 'imap.other.test'), stored)).toBe(false);
  expect(matchesMailboxIdentity(managed(), stored)).toBe(false);
  // Without an archive id a managed mailbox has no names at all, so it doesn't match even its own
  // identity.
  expect(matchesMailboxIdentity(managed(), mailboxIdentity(managed()))).toBe(false);
});
