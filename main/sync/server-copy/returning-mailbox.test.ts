import { expect, test } from 'vitest';
import '../../../tests/quick-pass-phrases.ts';
import { lost } from '../../../tests/stand-ins/plays.ts';
import { createSyncComputer, type SyncComputer } from '../../../tests/sync-computer.ts';
import { changeStatus, connectMailbox } from '../../../tests/sync-service/connections.ts';
import { keptRules } from '../../../tests/sync-service/mail-rules.ts';
import { CLIENT_IDS } from '../../../tests/sync-service/mail-settings.ts';
import { createSyncService } from '../../../tests/sync-service/sync-service.ts';
import { createAccountRemoval } from '../../accounts/account-removal.ts';
import { validateAccount } from '../../accounts/mail-account.ts';
import { accountImagePolicy } from '../../settings/image-policies.ts';
import { changeWithoutPublishing } from './unpublished-changes.ts';

const HOME = 'home@mail.ru';
const SHARED = 'anna@gmail.com';

async function settle(computers: readonly SyncComputer[]) {
  for (let round = 0; round < 4; round += 1) for (const computer of computers) await computer.sync();
}

/** Two computers of a person, with one local mailbox and one that is connected for all devices. */
async function start({ hasOther }: { hasOther: boolean }) {
  const service = createSyncService();
  const accounts = [
    validateAccount({ id: 'home', provider: 'mailru', email: HOME, password: 'x' }),
    validateAccount({ id: 'shared', provider: 'gmail', email: SHARED, password: 'x' }),
  ];
  const rule = { id: 'bills', accountId: 'shared', from: 'shop', subject: '', enabled: true } as const;
  const mailRules = [{ ...rule, action: 'archive' as const }];
  const computers = [
    createSyncComputer(service, { accounts, mailRules }),
    createSyncComputer(service),
  ] as const;
  const [first, second] = computers;
  await first.signIn('register');
  await sign(first, HOME, 'Прежняя');
  await sign(first, SHARED, 'Прежняя');
  await first.sync();
  await second.signIn();
  const user = service.user('anna@example.org');
  if (hasOther) connectMailbox(user, { provider: 'custom', email: 'house@mail.ru' });
  const connection = connectMailbox(user, { provider: 'gmail', email: SHARED, clientId: CLIENT_IDS.gmail });
  await settle(computers);
  return { computers, connection, user };
}

async function sign({ mutate }: SyncComputer, address: string, signature: string) {
  await mutate((profile) => {
    const accountId = profile.accounts.find(({ email }) => email === address)?.id ?? '';
    const others = profile.composePreferences?.filter((entry) => entry.accountId !== accountId) ?? [];
    profile.composePreferences = [...others, { accountId, signature, templates: [], recipients: [] }];
  });
}

async function signatures({ load }: SyncComputer) {
  const { accounts, composePreferences = [] } = await load();
  const signatureOf = (id: string) => composePreferences.find(({ accountId }) => accountId === id)?.signature;
  return Object.fromEntries(accounts.map(({ id, email }) => [email, signatureOf(id)]));
}

type Step = 'signs shared' | 'signs home' | 'syncs' | 'other syncs' | 'other learns' | 'turns';
test.each<{ hasOther: boolean; writer: 0 | 1; steps: Step[] }>([
  { hasOther: false, writer: 1, steps: ['signs shared', 'syncs', 'signs shared', 'other syncs', 'turns'] },
  { hasOther: true, writer: 0, steps: ['turns', 'signs shared', 'syncs', 'turns'] },
  {
    hasOther: true,
    writer: 0,
    steps: ['signs home', 'turns', 'other syncs', 'turns', 'other learns', 'turns'],
  },
])(
  'the latest signature is kept when a mailbox is disconnected and connected again: $steps',
  async ({ hasOther, writer, steps }) => {
    const { computers, connection } = await start({ hasOther });
    const [here, there] = [computers[writer], computers[1 - writer] as SyncComputer];
    const last: Record<string, string> = { [HOME]: 'Прежняя', [SHARED]: 'Прежняя' };
    const write = async (address: string, signature: string) => {
      last[address] = signature;
      await sign(here, address, signature);
    };
    const isConnected = () => connection.status === 'connected';
    const take: Record<Step, (index: number) => unknown> = {
      'signs shared': (index) => write(SHARED, `Новая ${index}`),
      'signs home': (index) => write(HOME, `Новая ${index}`),
      syncs: here.sync,
      'other syncs': there.sync,
      'other learns': there.cloudMail.refresh,
      turns: () => changeStatus(connection, isConnected() ? 'disconnected' : 'connected'),
    };
    for (const [index, step] of steps.entries()) await take[step](index);
    await settle(computers);
    for (const computer of computers) {
      expect(await computer.trouble()).toEqual([]);
      expect(await signatures(computer)).toMatchObject(last);
    }
  },
);

test.each(['its copy', 'the rules'])(
  'a rule moved from a connected mailbox to a local one reaches a computer that first reads %s',
  async (what) => {
    const { computers } = await start({ hasOther: false });
    const [first, second] = computers;
    // Reads the service's rules, which it then does again after a minute only.
    for (const { rules } of computers) await rules.notificationState();
    const moved = (await first.rules.read()).map((rule) => ({ ...rule, accountId: 'home' }));
    await first.rules.save(moved);
    if (what === 'the rules') await second.rules.read();
    await settle(computers);
    const { accounts } = await second.load();
    const home = accounts.find(({ email }) => email === HOME)?.id;
    expect(await second.trouble()).toEqual([]);
    const arrived = [{ id: 'bills', accountId: home }];
    expect((await second.rules.notificationState()).mailRules).toMatchObject(arrived);
    expect(await second.rules.read()).toMatchObject(arrived);
  },
);

test('a mailbox that is connected again keeps its rules, although the service has forgotten them', async () => {
  const { computers, connection, user } = await start({ hasOther: true });
  for (const { rules } of computers) await rules.read();
  changeStatus(connection, 'disconnected');
  await settle(computers);
  keptRules(user).rules = [];
  changeStatus(connection, 'connected');
  await settle(computers);
  for (const { rules } of computers) expect(await rules.read()).toMatchObject([{ id: 'bills' }]);
  expect(keptRules(user).rules).toHaveLength(1);
});

async function removeMailbox({ store }: SyncComputer, address: string) {
  const { accounts } = await store.load();
  const removal = createAccountRemoval({ ...store, signIns: [], localCopies: [], changeWithoutPublishing });
  await removal.operations.removeAccount(accounts.find(({ email }) => email === address)?.id ?? '');
}

test('a removed mailbox gets its signature back when connected again, and others keep theirs', async () => {
  const { computers, connection } = await start({ hasOther: false });
  const [first, second] = computers;
  changeStatus(connection, 'disconnected');
  await settle(computers);
  await removeMailbox(second, SHARED);
  await second.sync();
  changeStatus(connection, 'connected');
  await settle([second, first]);
  for (const computer of computers) expect(await signatures(computer)).toMatchObject({ [SHARED]: 'Прежняя' });
});

test.each<{ when: string; leave(computer: SyncComputer): unknown; return(computer: SyncComputer): unknown }>([
  {
    when: 'while signed out',
    leave: ({ operations }) => operations.syncLogout(),
    return: ({ signIn }) => signIn(),
  },
  {
    when: 'while not syncing',
    leave: ({ operations }) => operations.syncConfigureAuto({ enabled: false }),
    return: ({ operations }) => operations.syncConfigureAuto({ enabled: true }),
  },
  {
    when: 'after a lost answer',
    async leave({ mutate, sync }) {
      await mutate(({ accounts }) => void Object.assign(accounts[0] ?? {}, { displayName: 'Дом' }));
      await sync();
    },
    return: ({ sync }) => sync(),
  },
])(
  'a mailbox that was removed and added again $when takes its signature from no other computer',
  async (absence) => {
    const service = createSyncService();
    const account = validateAccount({ id: 'home', provider: 'mailru', email: HOME, password: 'x' });
    const [first, second] = [
      createSyncComputer(service, { accounts: [account] }),
      createSyncComputer(service),
    ];
    await first.signIn('register');
    await sign(first, HOME, 'Прежняя');
    await first.sync();
    await second.signIn();
    const restore = service.always('PUT /v1/vault', lost);
    await absence.leave(second);
    restore();
    await removeMailbox(second, HOME);
    await second.mutate((profile) => void profile.accounts.push({ ...account, id: 'again' }));
    await absence.return(second);
    await settle([second, first]);
    for (const computer of [first, second]) expect(await signatures(computer)).toEqual({ [HOME]: 'Прежняя' });
  },
);

test("a damaged setting doesn't hide that a mailbox was disconnected", async () => {
  const { computers, connection } = await start({ hasOther: true });
  const [{ load, mutate, cloudMail }] = computers;
  await mutate((profile) => {
    for (const entry of profile.composePreferences ?? []) Object.assign(entry, { templates: 'damaged' });
  });
  changeStatus(connection, 'disconnected');
  await cloudMail.refresh();
  const { accounts } = await load();
  expect(accounts.find(({ email }) => email === SHARED)?.cloudConnection).toBeUndefined();
});

test('a signature being synced while its mailbox is connected for all devices is not lost', async () => {
  const service = createSyncService();
  const account = validateAccount({ id: 'shared', provider: 'gmail', email: SHARED, password: 'x' });
  const [first, second] = [createSyncComputer(service, { accounts: [account] }), createSyncComputer(service)];
  await first.signIn('register');
  await sign(first, SHARED, 'Прежняя');
  await first.sync();
  await second.signIn();
  await sign(second, SHARED, 'Новая');
  await second.sync();
  connectMailbox(service.user('anna@example.org'), {
    provider: 'gmail',
    email: SHARED,
    clientId: CLIENT_IDS.gmail,
  });
  await settle([first, second]);
  for (const computer of [first, second]) expect(await signatures(computer)).toEqual({ [SHARED]: 'Новая' });
});

test.each(['trusts a sender', 'trusts two'])(
  'a mailbox connected for all devices keeps its picture policy: the second computer %s',
  async (what) => {
    const service = createSyncService();
    const account = validateAccount({ id: 'shared', provider: 'gmail', email: SHARED, password: 'x' });
    const trusting = (...senders: string[]) => ({ mode: 'trusted' as const, senders, domains: [] });
    const first = createSyncComputer(service, {
      accounts: [account],
      externalImagePreferences: { shared: trusting('boris@mail.ru') },
    });
    const second = createSyncComputer(service);
    await first.signIn('register');
    await second.signIn();
    connectMailbox(service.user('anna@example.org'), {
      provider: 'gmail',
      email: SHARED,
      clientId: CLIENT_IDS.gmail,
    });
    await first.sync();
    const senders = what === 'trusts two' ? ['boris@mail.ru', 'shop@mail.ru'] : ['boris@mail.ru'];
    await second.mutate((profile) => {
      profile.externalImagePreferences = { [profile.accounts[0]?.id ?? '']: trusting(...senders) };
    });
    await settle([second, first]);
    for (const { load } of [first, second]) {
      const profile = await load();
      expect(accountImagePolicy(profile, profile.accounts[0]?.id ?? '')).toEqual(trusting(...senders));
    }
  },
);
