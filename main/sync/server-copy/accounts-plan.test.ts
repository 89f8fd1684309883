import { expect, test } from 'vitest';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import { validateAccount } from '../../accounts/mail-account.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import { NOTHING } from '../settings/agreement.ts';
import { agreedAccounts, fingerprints, planAccounts } from './accounts-plan.ts';
import type { ChooseSignIn } from './sign-in-choice.ts';
import { mergeLocalAccounts, preserveLocalOAuthGrant } from './taken-accounts.ts';

const account = (displayName: string, more = {}) =>
  validateAccount({
    id: 'a',
    provider: 'mailru',
    email: 'Anna@mail.ru',
    password: 'x',
    displayName,
    ...more,
  });
/** The password is the name, too. */
const list = (name: string | undefined, id = 'a') =>
  name === undefined ? [] : [account(name, { id, password: name })];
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
  { here: 'Анна', there: 'Аня', does: 'both changed' },
  { here: 'Аня', there: 'Анюта', base: SAME, does: 'both changed' },
  { here: 'Аня', there: 'Анна', base: SAME, does: 'push' },
  { here: 'Анна', there: 'Аня', base: SAME, does: 'they changed' },
  { here: 'Анна', there: 'Аня', base: ['Анна', 'Аня'], does: 'nothing' },
])(
  'an account "$here" here and "$there" on the server after $base: $does',
  async ({ here, there, base, does }) => {
    const [local, remote] = [list(here), list(there, 'server')];
    const asked: string[] = [];
    const choose: ChooseSignIn = async (_ours, _theirs, prefersTheirs) => {
      asked.push(prefersTheirs ? 'they changed' : 'both changed');
      return undefined;
    };
    const plan = await planAccounts(local, remote, base ? baseOf(...base) : NOTHING, choose);
    const isPushed = !sameJson(fingerprints(plan.remoteAfter), fingerprints(remote));
    const done = [isPushed && 'push', plan.pull.length && 'pull', ...asked];
    expect(done.filter(Boolean).join() || 'nothing').toBe(does);
    // Local ids never leave this computer.
    expect(plan.remoteAfter.map(({ id }) => id)).toEqual(
      there ? ['server'] : plan.remoteAfter.map(() => expect.any(String)),
    );
    expect(plan.remoteAfter).not.toContainEqual(expect.objectContaining({ id: 'a' }));
    if (does === 'push') expect(plan.remoteAfter).toMatchObject([{ password: here }]);
    if (does === 'pull') expect(mergeLocalAccounts(local, plan.pull)).toMatchObject([{ displayName: there }]);

    // Once the differences are settled, nothing is left to do.
    const settled = agreedAccounts(base ? baseOf(...base) : NOTHING, local, remote, []);
    expect(await planAccounts(local, remote, settled, choose)).toMatchObject({ pull: [], open: [] });
  },
);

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

test('two accounts with one address are refused', async () => {
  const twice = [account('Анна'), account('Анна', { id: 'b', email: 'anna@mail.ru' })];
  await expect(planAccounts(twice, [], NOTHING, async () => undefined)).rejects.toThrow(
    'В хранилище повторяется почтовый адрес.',
  );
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
