import { expect, test } from 'vitest';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import { validateAccount } from '../../accounts/mail-account.ts';
import {
  fingerprints,
  mergeLocalAccounts,
  planAccounts,
  preserveLocalOAuthGrant,
  reviewedBaseline,
} from './account-auto-sync.ts';

const account = (displayName: string, more = {}) =>
  validateAccount({
    id: 'a',
    provider: 'mailru',
    email: 'Anna@mail.ru',
    password: 'x',
    displayName,
    ...more,
  });
const list = (displayName: string | undefined, id = 'a') =>
  displayName === undefined ? [] : [account(displayName, { id })];
const baseOf = (local: string | undefined, remote: string | undefined) => ({
  local: fingerprints(list(local)),
  remote: fingerprints(list(remote)),
});

type Case = { here?: string; there?: string; base?: [string | undefined, string | undefined]; does: string };
const SAME = ['Анна', 'Анна'] satisfies Case['base'];

test.each<Case>([
  { here: 'Анна', there: 'Анна', does: 'nothing' },
  { there: 'Анна', does: 'pull' },
  { there: 'Аня', base: SAME, does: 'nothing' },
  { here: 'Анна', does: 'push' },
  { here: 'Анна', base: SAME, does: 'nothing' },
  { here: 'Аня', base: SAME, does: 'nothing' },
  { here: 'Аня', base: ['Анна', undefined], does: 'push' },
  { here: 'Анна', base: ['Анна', undefined], does: 'nothing' },
  { here: 'Анна', there: 'Аня', does: 'both' },
  { here: 'Аня', there: 'Анюта', base: SAME, does: 'both' },
  { here: 'Аня', there: 'Анна', base: SAME, does: 'us' },
  { here: 'Анна', there: 'Аня', base: SAME, does: 'them' },
  { here: 'Анна', there: 'Аня', base: ['Анна', 'Аня'], does: 'nothing' },
])('an account "$here" here and "$there" on the server after $base: $does', ({ here, there, base, does }) => {
  const [local, remote] = [list(here), list(there, 'server')];
  const plan = planAccounts(local, remote, base && baseOf(...base));
  const isPushed = plan.remoteAfter.length > remote.length;
  const done = [isPushed && 'push', plan.pull.length && 'pull', plan.differing[0]?.changedBy];
  expect(done.filter(Boolean).join() || 'nothing').toBe(does);
  // Local ids never leave this computer.
  expect(plan.remoteAfter.map(({ id }) => id)).toEqual(
    isPushed ? [expect.any(String)] : remote.map(({ id }) => id),
  );
  expect(plan.remoteAfter).not.toContainEqual(expect.objectContaining({ id: 'a' }));
  if (does === 'push') expect(plan.remoteAfter).toMatchObject([{ displayName: here }]);
  if (does === 'pull') expect(mergeLocalAccounts(local, plan.pull)).toMatchObject([{ displayName: there }]);

  // Differences that the user has reviewed are settled; only accounts that the server never had are still pushed.
  const reviewed = planAccounts(local, remote, reviewedBaseline(base && baseOf(...base), local, remote));
  expect(reviewed).toMatchObject({ pull: [], differing: [] });
  expect(reviewed.remoteAfter.length).toBe(plan.remoteAfter.length);
});

const link = { id: 'c', ownerId: 'u', status: 'connected', revision: 1 };
const managed = (connection = {}) =>
  validateAccount({
    id: 'm',
    provider: 'custom',
    email: 'a@b.ru',
    cloudConnection: { ...link, ...connection },
  });
const gmail = (oauth = {}, more = {}) =>
  validateAccount({
    id: 'g',
    provider: 'gmail',
    email: 'a@gmail.com',
    oauth: { clientId: 'c', ...oauth },
    ...more,
  });

test.each<{ what: string; one: MailAccount; other: MailAccount; travels: boolean }>([
  { what: 'a token', one: gmail(), other: gmail({ refreshToken: 't' }), travels: false },
  { what: 'the id here', one: account('Анна'), other: account('Анна', { id: 'b' }), travels: false },
  {
    what: 'letter case',
    one: account('Анна'),
    other: account('Анна', { email: 'anna@mail.ru', username: 'Anna@mail.ru' }),
    travels: false,
  },
  {
    what: 'what the service notes',
    one: managed(),
    other: managed({ status: 'reconnect_required', revision: 4 }),
    travels: false,
  },
  { what: 'another connection', one: managed(), other: managed({ id: 'd' }), travels: true },
  { what: 'a colour', one: account('Анна'), other: account('Анна', { color: '#aabbcc' }), travels: true },
  { what: 'a password', one: account('Анна'), other: account('Анна', { password: 'y' }), travels: true },
])('a change of $what travels to other computers: $travels', ({ one, other, travels }) => {
  const [first, second] = [one, other].map((entry) => Object.values(fingerprints([entry]))[0]);
  expect(first !== second).toBe(travels);
});

test('two accounts with one address are refused', () => {
  const twice = [account('Анна'), account('Анна', { id: 'b', email: 'anna@mail.ru' })];
  expect(() => planAccounts(twice, [])).toThrow('В хранилище повторяется почтовый адрес.');
});

test('an incoming account keeps the sign-in that this computer has', () => {
  const local = gmail({ refreshToken: 't' });
  const incoming = gmail({}, { displayName: 'Аня' });
  expect(preserveLocalOAuthGrant(incoming, local)).toMatchObject({
    displayName: 'Аня',
    oauth: { refreshToken: 't' },
  });
  const otherClient = gmail({ clientId: 'd' });
  expect(preserveLocalOAuthGrant(otherClient, local)).toEqual(otherClient);
  const withPassword = validateAccount({ id: 'g', provider: 'gmail', email: 'a@gmail.com', password: 'x' });
  expect(preserveLocalOAuthGrant(incoming, withPassword)).toEqual({ ...withPassword, displayName: 'Аня' });
  const released = managed({ status: 'disconnected' });
  expect(preserveLocalOAuthGrant(gmail({}, { email: 'a@b.ru' }), released)).toEqual(released);
  const connected = gmail({}, { cloudConnection: link, emoji: '📁' });
  const { emoji, ...kept } = connected;
  expect(preserveLocalOAuthGrant(incoming, connected)).toEqual({ ...kept, displayName: 'Аня' });
});
