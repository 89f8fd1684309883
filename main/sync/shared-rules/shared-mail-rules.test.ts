import fc from 'fast-check';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { MailRule } from '../../../shared/rules/mail-rule.ts';
import { createProfileInMemory, type ProfileInMemory } from '../../../tests/profile-in-memory.ts';
import { lost, type Play, refused, unreachable } from '../../../tests/stand-ins/plays.ts';
import { connectMailbox } from '../../../tests/sync-service/connections.ts';
import { keptRules } from '../../../tests/sync-service/mail-rules.ts';
import { createSyncService, type SyncService } from '../../../tests/sync-service/sync-service.ts';
import { connectedAccount, testAccount } from '../../../tests/test-account.ts';
import { createSharedMailRules } from './shared-mail-rules.ts';

const anna = { email: 'anna@example.test', password: 'anna-vhod-7' };
const login = testAccount(anna, { host: 'localhost', port: 1 });
let service: SyncService;
let connectionId: string;
let userId: string;
const kept = () => keptRules(service.user(anna.email));

beforeEach(() => {
  service = createSyncService();
  service.mail.contactFolderRules = true;
  const user = service.addUser({ email: anna.email, credential: 'x'.repeat(43) });
  userId = user.id;
  // The service chooses the form of its ids.
  connectionId = connectMailbox(user, { id: 'mail_7', provider: 'yandex', email: anna.email }, login).id;
});
afterEach(() => expect(service.malformed).toEqual([]));

const rule = (id: string, accountId = 'shared', more: Partial<MailRule> = {}): MailRule => ({
  id,
  accountId,
  from: `${id}@shop.ru`,
  subject: '',
  enabled: true,
  action: 'read',
  ...more,
});

/** A computer with a local mailbox and one that is connected for all devices. */
function computer(rules: MailRule[] = []) {
  const { token } = service.openSession(service.user(anna.email));
  const shared = connectedAccount({ ...login, id: 'shared' }, { id: connectionId, ownerId: userId });
  const store = createProfileInMemory({
    accounts: [{ ...login, id: 'own' }, shared],
    sync: { serverUrl: service.origin, token, userId, credentialVersion: 2 },
    mailRules: rules,
  });
  return { store, ...start(store) };
}
const start = (store: ProfileInMemory) =>
  createSharedMailRules({ ...store, origin: service.origin, fetchImpl: service.fetch });
const ids = (rules: MailRule[]) => rules.map(({ id, accountId }) => `${accountId}/${id}`);

test('the rules of a connected mailbox are handed over once and no longer applied here', async () => {
  const first = computer([rule('one'), rule('two', 'own')]);
  expect(ids(await first.read())).toEqual(['own/two', 'shared/one']);
  expect(ids((await first.notificationState()).mailRules ?? [])).toEqual(['own/two']);
  expect(ids(await computer().read())).toEqual(['shared/one']);
});

test("rules handed over to the service don't count here, and return when the mailbox is disconnected", async () => {
  const many = (count: number, accountId: string) =>
    Array.from({ length: count }, (_, index) => rule(`${accountId}${index}`, accountId));
  const first = computer([...many(30, 'shared'), ...many(1, 'own')]);
  const { read, save, store } = first;
  const shared = (await read()).filter(({ accountId }) => accountId === 'shared');
  expect(shared).toHaveLength(30);
  await save([...many(50, 'own'), ...shared]);
  expect(await read()).toHaveLength(80);

  await store.mutate(({ accounts }) => void accounts.splice(1, 1, { ...login, id: 'shared' }));
  const back = start(store);
  const all = await back.read();
  expect(all).toHaveLength(80);
  // The list can't grow any more, but single rules can be deleted.
  await expect(back.save([...all, rule('more', 'own')])).rejects.toThrow('Допустимо до 50 правил почты.');
  expect(await back.save(all.slice(1))).toHaveLength(79);
});

test.each([
  ['the day of connecting', [rule('old')]],
  ['no rules on that day', []],
])('a mailbox that is disconnected keeps the latest rules: %s', async (_, before) => {
  const [first, second] = [computer(before), computer()];
  await first.read();
  await second.read();
  await second.save([rule('new'), rule('short-lived')]);
  await first.read();
  await second.save([rule('new')]);
  await first.notificationState();
  await first.read();
  await first.store.mutate(({ accounts }) => void accounts.splice(1, 1, { ...login, id: 'shared' }));
  expect(ids(await start(first.store).read())).toEqual(['shared/new']);
});

test('rules that only a second computer has join those of the first', async () => {
  const [first, second] = [
    computer([rule('one')]),
    computer([rule('twin', 'shared', { from: 'one@shop.ru' }), rule('two')]),
  ];
  await first.read();
  // Another computer saves its rules at the same moment.
  service.next('PUT /v1/mail-rules', refused(409, { error: 'mail_rules_conflict' }));
  expect(ids(await second.read())).toEqual(['shared/two', 'shared/one']);
  expect(ids((await second.notificationState()).mailRules ?? [])).toEqual([]);
  expect(ids(await first.read())).toEqual(['shared/one', 'shared/two']);
});

test('rules of this computer and of the service are saved together, even if the answer is lost', async () => {
  const first = computer([rule('one', 'own')]);
  await first.read();
  const edited = [rule('one', 'shared'), rule('two', 'own')];
  service.next('PUT /v1/mail-rules', lost);
  service.next('GET /v1/mail-rules', unreachable());
  await expect(first.save(edited)).rejects.toThrow('Не удалось связаться с сервером правил почты.');
  // Meanwhile a rule arrives from another computer.
  await first.store.mutate((profile) => void profile.mailRules?.push(rule('three', 'own')));
  // The service has its part, so the local part follows.
  expect(ids(await start(first.store).read())).toEqual(['own/three', 'own/two', 'shared/one']);
  expect((await first.store.load()).mailRulesPending).toBeUndefined();
});

test("if the service refuses its rules, the local ones aren't saved either", async () => {
  const first = computer([rule('one', 'own')]);
  await first.read();
  service.next('PUT /v1/mail-rules', refused(409, { error: 'mail_rules_conflict' }));
  await expect(first.save([rule('one'), rule('two', 'own')])).rejects.toThrow('на другом устройстве');
  expect(ids(await first.read())).toEqual(['own/one']);
});

test.each([false, true])(
  "rules that don't fit on the service are still applied here and can be edited: %s",
  async (isImported) => {
    kept().rules = Array.from({ length: 49 }, (_, index) => rule(`r${index}`, connectionId));
    if (isImported) kept().imported.add(connectionId);
    const first = computer([rule('one'), rule('two')]);
    await first.read();
    Object.assign(first, start(first.store));
    const rules = await first.read();
    expect(ids(rules).slice(0, 2)).toEqual(['shared/one', 'shared/two']);
    expect(ids((await first.notificationState()).mailRules ?? [])).toEqual(['shared/one', 'shared/two']);
    await first.save(rules.filter(({ id }) => id !== 'two'));
    expect(await first.read()).toHaveLength(50);
    expect(kept().rules).toHaveLength(50);
  },
);

test("a rule for a contact's folder stays on this computer if the service doesn't support such rules", async () => {
  service.mail.contactFolderRules = false;
  const contact = rule('c', 'shared', { action: 'move', destination: 'Люди', fromMatch: 'address' });
  const first = computer([contact, rule('one', 'own')]);
  const rules = await first.read();
  await first.save(rules.map((other) => ({ ...other, enabled: other.id === 'c' })));
  expect((await first.read()).map(({ id, enabled }) => [id, enabled])).toEqual([
    ['c', true],
    ['one', false],
  ]);
  service.mail.contactFolderRules = true;
  await first.read();
  expect(ids(kept().rules)).toEqual([`${connectionId}/c`]);
});

test('a rule of the service with the same id as a local one is kept when others are changed', async () => {
  kept().rules = [rule('one', connectionId), rule('two', connectionId)];
  const first = computer([rule('one', 'own')]);
  const rules = await first.read();
  expect(ids(rules)).toEqual(['own/one', 'shared/two']);
  await first.save(rules.map((other) => ({ ...other, enabled: false })));
  expect(kept().rules.map(({ id, enabled }) => [id, enabled])).toEqual([
    ['two', false],
    ['one', true],
  ]);
});

const NETWORK = {
  works: (answer) => answer(),
  'loses the answer': lost,
  'is down': unreachable(),
  refuses: refused(500),
} satisfies Record<string, Play>;

/** Random edits of the user and failures of the network. */
const step = fc.record({
  device: fc.nat(1),
  action: fc.constantFrom('add here', 'add shared', 'remove', 'switch', 'move over', 'restart', 'read'),
  rule: fc.nat(5),
  network: fc.constantFrom(...(Object.keys(NETWORK) as (keyof typeof NETWORK)[]), 'works' as const),
});

test('if two computers edit the rules at once, no saved rule is lost or duplicated', async () => {
  await fc.assert(
    fc.asyncProperty(fc.array(step, { maxLength: 30 }), async (steps) => {
      Object.assign(kept(), { rules: [], revision: 0 });
      kept().imported.clear();
      const stores = [computer([rule('a'), rule('b', 'own')]), computer([rule('c')])].map(
        ({ store }) => store,
      );
      const devices = stores.map(start);
      /** Whether each rule must exist, as far as that is certain. */
      const known = new Map<string, boolean>();
      let added = 0;
      for (const { device, action, rule: index, network } of steps) {
        const [rules, store] = [devices[device], stores[device]];
        if (!rules || !store) continue;
        if (action === 'restart') devices[device] = start(store);
        if (action === 'restart' || action === 'read') continue;
        const shown = await rules.read();
        const chosen = shown[index % Math.max(shown.length, 1)];
        const edited = edit(shown, action, chosen, `n${added}`);
        added += 1;
        const end = service.always('PUT /v1/mail-rules', NETWORK[network]);
        const wasSaved = await rules.save(edited).then(
          () => true,
          () => false,
        );
        end();
        for (const { id } of [...shown, ...edited]) {
          const isThere = edited.some((other) => other.id === id);
          if (wasSaved) known.set(id, isThere);
          else if (isThere !== known.get(id)) known.delete(id);
        }
      }
      const lists = await Promise.all(devices.map((rules) => rules.read()));
      for (const list of lists) expect(new Set(ids(list)).size).toBe(list.length);
      const present = new Set(lists.flat().map(({ id }) => id));
      for (const [id, isThere] of known) expect([id, present.has(id)]).toEqual([id, isThere]);
      for (const [index, rules] of devices.entries()) await rules.save(lists[index] ?? []);
    }),
    { numRuns: 150 },
  );
});

function edit(shown: MailRule[], action: string, chosen: MailRule | undefined, id: string): MailRule[] {
  if (action === 'add here') return [...shown, rule(id, 'own')];
  if (action === 'add shared') return [...shown, rule(id)];
  if (action === 'remove') return shown.filter((other) => other !== chosen);
  return shown.map((other) => {
    if (other !== chosen) return other;
    if (action === 'switch') return { ...other, enabled: !other.enabled };
    return { ...other, accountId: other.accountId === 'own' ? 'shared' : 'own' };
  });
}

test('the service renames a folder together with its rule and refuses to delete one that a rule uses', async () => {
  service.mail.mail.renameMailFolder = async (_account, { path, name }) => {
    return { path: name, previousPath: path, delimiter: '/', renamedPaths: [[path, name]] };
  };
  const { read, save, folderFor } = computer();
  await read();
  await save([rule('one', 'shared', { action: 'move', destination: 'Счета' })]);
  expect(await folderFor('own')).toBeUndefined();
  const change = await folderFor('shared');
  expect(await change?.('renameMailFolder', { path: 'Счета', name: 'Оплата' })).toMatchObject({
    path: 'Оплата',
  });
  expect(await read()).toMatchObject([{ id: 'one', destination: 'Оплата' }]);
  await expect(change?.('deleteMailFolder', { path: 'Оплата' })).rejects.toThrow(
    'Эта папка используется в правилах.',
  );
  service.always('GET /v1/mail-rules', refused(404));
  await expect(folderFor('shared')).rejects.toThrow('Подключитесь к Velmora Sync');
});

test('the rules of a disconnected mailbox are shown as they were saved', async () => {
  const { store, read, save } = computer([rule('one'), rule('two'), rule('three')]);
  await read();
  await store.mutate(({ accounts }) => {
    for (const { cloudConnection } of accounts) if (cloudConnection) cloudConnection.status = 'disconnected';
  });
  await read();
  expect(ids(await save([rule('one'), rule('two')]))).toEqual(['shared/one', 'shared/two']);
  expect(ids(await save([rule('two'), rule('one')]))).toEqual(['shared/two', 'shared/one']);
  expect(ids(await read())).toEqual(['shared/two', 'shared/one']);
});
