/*
 * Checks how a report from the sync service changes the accounts of a profile: when it may replace
 * a local sign-in, when it must leave things alone, and what survives the replacement. The helpers
 * build reports and accounts for one mailbox, and each case overrides just the fields it is about.
 * Most cases merge a report into a small profile and look at the stored account afterwards, while
 * the others ask the deciding functions directly. The last test also runs the queue of mail
 * changes, to see that waiting work follows the mailbox to its new connection.
 */
import { expect, test } from 'vitest';
import type { MailAccount } from '../../shared/accounts/account.ts';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import { validateAccount } from '../accounts/mail-account.ts';
import { mailboxIdentity } from '../accounts/mailbox-identity.ts';
import { createMailMutationQueue } from '../changes/mail-mutation-queue.ts';
import { acceptMethodUpdate, applyConnection, canAttach, checkPrevious } from './connected-accounts.ts';
import { cloudAccount, type MailConnection } from './reported-mailbox.ts';

const OWNER = 'owner';
const GMAIL_SERVERS = { imapHost: 'imap.gmail.com', smtpHost: 'smtp.gmail.com', smtpPort: 465 } as const;
const report = (more: Partial<MailConnection> = {}): MailConnection => ({
  id: 'c1',
  provider: 'gmail',
  email: 'Anna@gmail.com',
  status: 'connected',
  revision: 2,
  clientId: 'client',
  ...more,
});
/**
 * A report for a mailbox that the service reaches with a password. It carries no client id, so the
 * one from `report` is taken out. `more` is spread after the provider and can override it.
 */
const managed = (more: Partial<MailConnection> = {}): MailConnection => {
  const { clientId, ...rest } = report({ provider: 'custom', ...more });
  return rest;
};
const gmail = (more = {}) =>
  validateAccount({ id: 'local', provider: 'gmail', email: 'anna@gmail.com', ...more });
/**
 * The name and the emoji let a later test see that they survive a takeover.
 */
const withPassword = gmail({ password: 'пароль', displayName: 'Анна', emoji: '🌿' });
const withToken = gmail({ oauth: { clientId: 'client', refreshToken: 'token' } });
/**
 * An account that already belongs to connection `c1` of `OWNER`, at revision 2 unless a case says
 * otherwise.
 */
const linked = (more: Partial<MailConnection> = {}) => cloudAccount(report(more), OWNER);

/** Describes what a report does to the only local account. */
function outcome(local: MailAccount | undefined, connection: MailConnection, preferred = false): string {
  const profile = { accounts: local ? [local] : [] };
  // Passing the local account as preferred stands for a user who is connecting this very mailbox.
  // Without it the report counts as sent by the service itself, and stricter rules apply.
  const account = applyConnection(profile, connection, OWNER, preferred ? { preferred: local } : {});
  // Read after the call, because the merge replaces the element in the array instead of changing
  // the account object.
  const [stored] = profile.accounts;
  // No row expects "kept and answered", so a refused report that still returns an account fails
  // its row.
  if (stored?.password) return account ? 'kept and answered' : 'password kept';
  if (stored?.oauth?.refreshToken) return 'token kept';
  if (!stored) return 'nothing';
  // An account that was taken over keeps its local id, while a new one gets another.
  return `${stored.id === local?.id ? 'taken over' : 'new'} ${stored.cloudConnection?.status}`;
}

// The rows come in pairs that differ in one condition. A token gives way to `reconnect_required`
// only when the user asked for it. A password gives way only if the servers match and the archive
// identity is the same: port 587 instead of 465, or a missing identity, is enough to keep it.
test.each([
  { local: undefined, connection: report(), result: 'new connected' },
  { local: undefined, connection: report({ status: 'disconnected' }), result: 'nothing' },
  { local: withToken, connection: report(), result: 'taken over connected' },
  { local: withToken, connection: report({ status: 'reconnect_required' }), result: 'token kept' },
  {
    local: withToken,
    connection: report({ status: 'reconnect_required' }),
    preferred: true,
    result: 'taken over reconnect_required',
  },
  { local: withToken, connection: report({ provider: 'yandex' }), result: 'token kept' },
  { local: withPassword, connection: managed({ imapServers: GMAIL_SERVERS }), result: 'password kept' },
  {
    local: withPassword,
    connection: managed({ imapServers: GMAIL_SERVERS, archiveMailboxId: mailboxIdentity(withPassword) }),
    result: 'taken over connected',
  },
  {
    local: withPassword,
    connection: managed({
      imapServers: { ...GMAIL_SERVERS, smtpPort: 587 },
      archiveMailboxId: mailboxIdentity(withPassword),
    }),
    result: 'password kept',
  },
  {
    local: withPassword,
    connection: managed({ status: 'reconnect_required', archiveMailboxId: mailboxIdentity(withPassword) }),
    result: 'password kept',
  },
])(
  'a local sign-in is replaced only by the same mailbox: $result ($connection.provider $connection.status)',
  ({ local, connection, preferred, result }) => {
    expect(outcome(local, connection, preferred)).toBe(result);
  },
);

test('a report changes only its own account, and an older one changes nothing', () => {
  // Stored at revision 4, so that the reports below can be older with 3 or newer with 5.
  const moved = linked({ revision: 4, email: 'old@gmail.com' });
  const other = gmail({ id: 'other', email: 'other@gmail.com', password: 'пароль' });
  const accounts = [moved, withPassword, other];
  const apply = (connection: MailConnection, preferred?: MailAccount) => {
    // Each call works on a clone, because the merge writes into the array and `untouched` compares
    // with the originals.
    const profile = { accounts: structuredClone(accounts) };
    return { answer: applyConnection(profile, connection, OWNER, { preferred }), profile };
  };
  // The comparison covers the whole profile, so a refused report may not leave any other field
  // behind either.
  const untouched = { answer: undefined, profile: { accounts } };
  // The connection's new address already belongs to another local account.
  expect(apply(report({ revision: 5 }))).toEqual(untouched);
  // The user signed in to a different mailbox in the browser.
  expect(apply(report({ id: 'c2' }), other)).toEqual(untouched);
  // Revision 3 is older than the stored 4. The report is ignored, but the caller still gets the
  // stored account, since the connection is known here.
  expect(apply(report({ revision: 3, email: 'old@gmail.com', status: 'disconnected' }))).toEqual({
    ...untouched,
    answer: moved,
  });
  const { accounts: after } = apply(
    report({ revision: 5, email: 'old@gmail.com', status: 'disconnected' }),
  ).profile;
  // The account is replaced in place, so the order stays, and the two local accounts still have no
  // connection.
  expect(after.map(({ cloudConnection }) => cloudConnection?.status)).toEqual([
    'disconnected',
    undefined,
    undefined,
  ]);
});

test('a mailbox keeps its name and look when the service takes over its sign-in', () => {
  const profile = { accounts: [withPassword] };
  // Servers and archive identity both match, which is what lets the service replace a password
  // that the user didn't offer.
  const connection = managed({ imapServers: GMAIL_SERVERS, archiveMailboxId: mailboxIdentity(withPassword) });
  // The report spells the address with a capital letter, yet the local spelling is expected.
  expect(applyConnection(profile, connection, OWNER)).toMatchObject({
    id: 'local',
    email: 'anna@gmail.com',
    displayName: 'Анна',
    emoji: '🌿',
  });
  expect(profile.accounts[0]).not.toHaveProperty('password');
});

test.each([
  { kind: 'behind the gateway', make: managed, isKept: true },
  // Each connection to the Gmail API numbers the letters anew.
  { kind: 'at Gmail', make: report, isKept: false },
])('a disconnected mailbox $kind may get a new connection; its letters are kept: $isKept', (test) => {
  // Both connections name the same archive identity in the gateway case. That shows they lead to
  // the same letters, though the connection ids differ.
  const one = (id: string, more: Partial<MailConnection> = {}) =>
    test.make({ id, ...(test.isKept && { archiveMailboxId: mailboxIdentity(withPassword) }), ...more });
  const profile = { accounts: [cloudAccount(one('c1', { status: 'disconnected' }), OWNER)] };
  const [{ id } = {}] = profile.accounts;
  expect(applyConnection(profile, one('c2'), OWNER)).toMatchObject({ id, cloudConnection: { id: 'c2' } });
  // The profile gets `carriedCopies` only when letters move along to the new connection.
  expect('carriedCopies' in profile).toBe(test.isKept);
});

// A missing epoch counts as 0, so going from none to 0 is fine. Going from 0 to none is refused,
// although the numbers are equal, because a known epoch may not be dropped. A higher epoch also
// needs a higher revision and the same address.
test.each([
  { before: { revision: 2 }, after: { revision: 1 }, accepted: false },
  { before: { revision: 2 }, after: { revision: 2 }, accepted: true },
  { before: { revision: 2 }, after: { revision: 3, methodEpoch: 0 }, accepted: true },
  { before: { revision: 2, methodEpoch: 0 }, after: { revision: 3 }, accepted: false },
  { before: { revision: 2, methodEpoch: 1 }, after: { revision: 3 }, accepted: false },
  { before: { revision: 2, methodEpoch: 1 }, after: { revision: 2, methodEpoch: 2 }, accepted: false },
  { before: { revision: 2, methodEpoch: 1 }, after: { revision: 3, methodEpoch: 2 }, accepted: true },
  {
    before: { revision: 2, methodEpoch: 1 },
    after: { revision: 3, methodEpoch: 2, email: 'other@gmail.com' },
    accepted: false,
  },
])('a report of $after over $before: accepted $accepted', ({ before, after, accepted }) => {
  expect(acceptMethodUpdate(linked(before), linked(after))).toBe(accepted);
});

test('a mailbox changes its sign-in method only within its provider', () => {
  const before = linked({ revision: 1, methodEpoch: 1 });
  // The report changes the provider to `custom`, so only its servers can tell which family the
  // mailbox belongs to.
  const after = (imapServers: MailConnection['imapServers']) =>
    cloudAccount(managed({ revision: 2, methodEpoch: 2, ...(imapServers && { imapServers }) }), OWNER);
  expect(acceptMethodUpdate(before, after(GMAIL_SERVERS))).toBe(true);
  const yandex = { imapHost: 'imap.yandex.ru', smtpHost: 'smtp.yandex.ru', smtpPort: 465 } as const;
  expect(acceptMethodUpdate(before, after(yandex))).toBe(false);
});

test('an Outlook work mailbox never replaces a personal one or one of another company', () => {
  const tenant = '11111111-2222-4333-8444-555555555555';
  const outlook = (oauth: object) =>
    validateAccount({ provider: 'outlook', email: 'a@contoso.com', oauth: { clientId: tenant, ...oauth } });
  const kind = { provider: 'outlook', mailbox: 'work', tenantId: tenant } as const;
  // `organizations` stands for any work tenant, so it is compatible with the confirmed one. A
  // specific tenant id must be equal.
  expect(canAttach(outlook({ mailbox: 'work', tenant: 'organizations' }), kind)).toBe(true);
  expect(canAttach(outlook({ mailbox: 'work', tenant: '99999999-2222-4333-8444-555555555555' }), kind)).toBe(
    false,
  );
  expect(canAttach(outlook({ mailbox: 'personal', tenant: 'consumers' }), kind)).toBe(false);
});

test('a sign-in notices what the user changed meanwhile, but not a refreshed token', () => {
  const kind = { provider: 'gmail' } as const;
  // The sign-in began with `withToken`, and `stored` is what the profile holds by the time it
  // ends.
  const check = (stored: MailAccount) =>
    checkPrevious({ accounts: [stored] }, withToken, 'anna@gmail.com', kind);
  const refreshed = gmail({ oauth: { clientId: 'client', refreshToken: 'newer' } });
  // The stored account is returned, not the one the sign-in began with, so the newer token isn't
  // lost.
  expect(check(refreshed)).toBe(refreshed);
  expect(() => check({ ...refreshed, displayName: 'Другое имя' })).toThrow('Настройки ящика изменились.');
  // Without a previous account the user is adding a mailbox. The address is found despite its
  // capitals, and its live connection can't be replaced.
  const taken = () => checkPrevious({ accounts: [linked()] }, undefined, 'ANNA@gmail.com', kind);
  expect(taken).toThrow('Эта почта уже добавлена.');
});

test('queued changes continue when the sync service takes over the same mailbox', async () => {
  const local = validateAccount({
    id: 'local',
    provider: 'custom',
    email: 'anna@studio.example',
    password: 'пароль',
    imap: { host: 'imap.studio.example', port: 993, secure: true },
    smtp: { host: 'smtp.studio.example', port: 465, secure: true },
  });
  const store = createProfileInMemory({ accounts: [local] });
  const queue = createMailMutationQueue({
    ...store,
    execute: async () => ({ ok: true }),
    describeError: String,
    changed: () => {},
    folderSettled: () => {},
    server: { listFolders: async () => [], listMessages: async () => ({ messages: [], next: null }) },
    requireAnswer: async () => {},
  });
  // The queue is stopped before anything is added, so the change is still waiting when the account
  // is replaced.
  await queue.stop();
  const input = { folder: 'INBOX', uidValidity: '7', uid: 1, starred: true };
  await queue.queueMessages(local, 'updateFlags', input, { changes: { starred: true } });
  // The takeover and the look at the queue share one mutation, so the jobs are read from the
  // profile that has just been changed.
  const waiting = await store.mutate((profile) => {
    const connection = managed({ email: local.email, archiveMailboxId: mailboxIdentity(local) });
    const account = applyConnection(profile, connection, OWNER, { preferred: local });
    return account && queue.jobsFor(profile, account);
  });
  // The job keeps its input but now names the new connection and its owner.
  expect(waiting).toMatchObject([{ input, connectionId: 'c1', ownerId: OWNER }]);
});
