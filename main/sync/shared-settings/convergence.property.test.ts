import fc from 'fast-check';
import { expect, test } from 'vitest';
import { randomSettings } from '../../../tests/random-settings.ts';
import { lost, refused, unreachable } from '../../../tests/stand-ins/plays.ts';
import { createSyncDevice, MAILBOXES, type SyncDevice } from '../../../tests/sync-device.ts';
import { createSyncService, type SyncService } from '../../../tests/sync-service/sync-service.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { accountFolderAppearances, writeFolderAppearances } from '../../settings/folder-appearances.ts';
import { writeExternalImagePreferences } from '../../settings/image-policies.ts';
import { accountRefs, withSharedEntry } from '../../settings/mailbox-scope.ts';
import { writePortableAppearance } from '../../settings/portable-appearance.ts';
import type { WorkspaceProjection } from '../settings/synced-settings.ts';
import { projectNative } from './projections.ts';

const [MAILBOX = ''] = MAILBOXES;
const GROUP = '00000000-0000-4000-8000-000000000011';
const SEARCH = '00000000-0000-4000-8000-000000000021';
const TEMPLATE = '00000000-0000-4000-8000-000000000031';

/** One thing that a user can set, and where the others find it. Value 0 is its removal. */
type Thing = {
  set(profile: ProfileDocument, accountId: string, value: number): void;
  read(settings: WorkspaceProjection): unknown;
  expected(value: number): unknown;
};

const scopeOf = (profile: ProfileDocument) => ({ ownerId: profile.sync?.userId ?? '', id: MAILBOX });
const without = <Entry extends { id: string }>(list: Entry[] | undefined, id: string) =>
  (list ?? []).filter((entry) => entry.id !== id);

const THINGS: Record<string, Thing> = {
  theme: {
    set: (profile, _, value) => writePortableAppearance(profile, { theme: value ? 'dark' : 'gray' }),
    read: ({ appearance }) => appearance.theme,
    expected: (value) => (value ? 'dark' : 'gray'),
  },
  'look of a mailbox': {
    set(profile, _, value) {
      const { ownerId, entries } = withSharedEntry(profile.sharedMailboxAppearance, scopeOf(profile), {
        name: `Ящик ${value}`,
      });
      profile.sharedMailboxAppearance = { ownerId, entries };
    },
    read: ({ mailboxAppearance }) => mailboxAppearance?.[MAILBOX]?.name,
    expected: (value) => `Ящик ${value}`,
  },
  'sender name': {
    set(profile, _, value) {
      profile.sharedSenderDisplayNames = withSharedEntry(
        profile.sharedSenderDisplayNames,
        scopeOf(profile),
        value ? `Анна ${value}` : '',
      );
    },
    read: ({ senderDisplayNames }) => senderDisplayNames?.[MAILBOX],
    expected: (value) => (value ? `Анна ${value}` : ''),
  },
  'mark of a folder': {
    set(profile, accountId, value) {
      const { Work: _, ...marks } = accountFolderAppearances(profile, accountId) ?? {};
      if (value === 0) writeFolderAppearances(profile, accountId, marks, ['Work']);
      else writeFolderAppearances(profile, accountId, { ...marks, Work: { color: `#00000${value}` } });
    },
    read: ({ folderAppearances }) => folderAppearances?.[MAILBOX]?.Work,
    expected: (value) => (value ? { color: `#00000${value}` } : {}),
  },
  'pictures of a mailbox': {
    set(profile, accountId, value) {
      const account = profile.accounts.find(({ id }) => id === accountId);
      const policy = { mode: value ? 'allow' : 'block', senders: [], domains: [] } as const;
      if (account) writeExternalImagePreferences(profile, account, { ...policy, senders: [], domains: [] });
    },
    read: ({ externalImagePreferences }) => externalImagePreferences?.[MAILBOX]?.mode,
    expected: (value) => (value ? 'allow' : 'block'),
  },
  group: {
    set(profile, accountId, value) {
      const others = without(profile.accountGroups, GROUP);
      const group = { id: GROUP, name: `Группа ${value}`, parentId: null, accountIds: [accountId] };
      profile.accountGroups = value ? [...others, group] : others;
    },
    read: ({ accountGroups }) => accountGroups?.find(({ id }) => id === GROUP)?.name,
    expected: (value) => (value ? `Группа ${value}` : undefined),
  },
  favorite: {
    set(profile, accountId, value) {
      const others = (profile.railFavoriteAccounts ?? []).filter((id) => id !== accountId);
      profile.railFavoriteAccounts = value ? [...others, accountId] : others;
    },
    read: ({ railFavoriteAccounts }) => railFavoriteAccounts?.includes(MAILBOX),
    expected: (value) => value > 0,
  },
  'saved search': {
    set(profile, accountId, value) {
      const others = without(profile.savedSearches, SEARCH);
      const criteria = { folder: 'INBOX', accountId, query: `счёт ${value}` };
      profile.savedSearches = value ? [...others, { id: SEARCH, name: 'Счета', criteria }] : others;
    },
    read: ({ savedSearches }) => savedSearches?.find(({ id }) => id === SEARCH)?.criteria.query,
    expected: (value) => (value ? `счёт ${value}` : undefined),
  },
  'plain signature': {
    set(profile, accountId, value) {
      const other = [...accountRefs(profile).keys()].find((id) => id !== accountId) ?? '';
      const entries = [
        { accountId, signature: `Анна ${value}`, templates: [], recipients: [`${accountId}@mail.ru`] },
        { accountId: other, signature: 'Общая', templates: [], recipients: [] },
      ];
      // Whoever was written to last stands first.
      profile.composePreferences = value % 2 ? entries : entries.reverse();
    },
    read: ({ composePreferences }) =>
      composePreferences?.find(({ accountId }) => accountId === MAILBOX)?.signature,
    expected: (value) => `Анна ${value}`,
  },
  signature: {
    set(profile, accountId, value) {
      const text = `С уважением ${value}`;
      const blocks = [{ type: 'text' as const, text, style: 'normal' as const }];
      profile.mailSignatures = {
        templates: [{ id: TEMPLATE, name: 'Подпись', blocks }],
        accounts: { [accountId]: { templateId: TEMPLATE, title: '', website: '', personalUrl: '' } },
        groups: {},
      };
    },
    read: ({ signatures }) => signatures?.templates[0]?.blocks[0],
    expected: (value) => ({ type: 'text', text: `С уважением ${value}`, style: 'normal' }),
  },
};

const TROUBLE = [
  'none',
  'lost write',
  'end of the program',
  'late read',
  'late write',
  'refused',
  'unreachable',
] as const;
type Edit = { device: number; thing: string; value: number };
type Step = { sync?: { device: number; trouble: (typeof TROUBLE)[number] }; edit?: Edit; restart?: number };

const device = fc.nat(2);
const stepsWith = (things: string[]): fc.Arbitrary<Step[]> => {
  const edit = fc.record({ device, thing: fc.constantFrom(...things), value: fc.nat(3) });
  const step = fc.oneof(
    { weight: 5, arbitrary: fc.record({ edit }) },
    {
      weight: 5,
      arbitrary: fc.record(
        { sync: fc.record({ device, trouble: fc.constantFrom(...TROUBLE) }), edit },
        { requiredKeys: ['sync'] },
      ),
    },
    { weight: 1, arbitrary: fc.record({ restart: device }) },
  );
  return fc.array(step, { maxLength: 20 });
};
/** Few things, so that the computers meet over them. */
const steps = fc.subarray(Object.keys(THINGS), { minLength: 1, maxLength: 3 }).chain(stepsWith);

const settingsOf = async ({ store }: SyncDevice) => {
  const profile = await store.load();
  return projectNative(profile, { refs: accountRefs(profile), localGroupIds: new Set() });
};

const PLAYS = {
  none: ['', undefined],
  'lost write': ['PUT /v1/workspace', lost],
  refused: ['PUT /v1/workspace', refused(503)],
  unreachable: ['GET /v1/workspace', unreachable()],
} as const;

/** Runs while the network misbehaves. `meanwhile` happens when the reply is still on its way. */
async function sync(
  service: SyncService,
  device: SyncDevice,
  trouble: (typeof TROUBLE)[number],
  meanwhile: () => Promise<void>,
) {
  const { settings, store } = device;
  if (trouble === 'late read' || trouble === 'late write') {
    const late = service.hold(trouble === 'late read' ? 'GET /v1/workspace' : 'PUT /v1/workspace');
    const run = settings.refresh(true);
    await Promise.race([late.done, run]);
    await meanwhile();
    late.release();
    await run;
    return;
  }
  await meanwhile();
  if (trouble === 'end of the program') {
    const restore = service.always('PUT /v1/workspace', (answer) => {
      store.failure = new Error('The program has ended.');
      return answer();
    });
    await settings.refresh(true);
    restore();
    store.failure = undefined;
    device.restart();
    return;
  }
  const [route, play] = PLAYS[trouble];
  const restore = play && service.always(route, play);
  await settings.refresh(true);
  restore?.();
}

/** Everyone online, until nobody has anything new. Where both sides changed the same, each keeps its own. */
async function settle(devices: readonly SyncDevice[]) {
  for (let round = 0; round < 6; round += 1) {
    for (const { settings, load } of devices) {
      await settings.refresh(true);
      if (settings.conflict(await load())) await settings.operations.resolveWorkspaceConflict('windows');
      expect(settings.error(await load())).toBeUndefined();
    }
  }
}

/** Another run reads the document and writes nothing, neither here nor there. */
async function expectSilence(service: SyncService, devices: readonly SyncDevice[]) {
  const writes = devices.map(({ store }) => store.writes);
  const requests = service.requests.length;
  for (const { settings } of devices) await settings.refresh(true);
  expect(devices.map(({ store }) => store.writes)).toEqual(writes);
  const routes = service.requests.slice(requests).map(({ route }) => route);
  expect(routes).toEqual(devices.map(() => 'GET /v1/workspace'));
}

test('three computers end with the same settings whatever happens on the way, lose no change, and fall silent', async () => {
  await fc.assert(
    fc.asyncProperty(steps, async (taken) => {
      const service = createSyncService();
      const devices = ['a', 'b', 'c'].map((name) => createSyncDevice(service, name));
      const find = (index: number) => devices[index] as SyncDevice;
      const edits: Edit[] = [];
      const change = async (made: Edit) => {
        edits.push(made);
        await find(made.device).mutate((profile) => {
          const [accountId = ''] = accountRefs(profile).keys();
          THINGS[made.thing]?.set(profile, accountId, made.value);
        });
      };

      for (const { sync: run, edit: made, restart } of taken) {
        const meanwhile = async () => void (made && (await change(made)));
        if (run) await sync(service, find(run.device), run.trouble, meanwhile);
        else await meanwhile();
        if (restart !== undefined) find(restart).restart();
      }

      await settle(devices);
      const [first, ...others] = await Promise.all(devices.map(settingsOf));
      for (const other of others) expect(other).toEqual(first);

      for (const [name, thing] of Object.entries(THINGS)) {
        const made = edits.filter(({ thing: edited }) => edited === name);
        const last = made.at(-1);
        const isOnesOwn = made.every(({ device: editor }) => editor === last?.device);
        if (first && last && isOnesOwn) {
          expect([name, thing.read(first)]).toEqual([name, thing.expected(last.value)]);
        }
      }

      await expectSilence(service, devices);
      expect(service.malformed).toEqual([]);
    }),
    { numRuns: 200 },
  );
});

test('computers with settings from before they shared any agree at their first meeting', async () => {
  const settingsFrom = (name: string) => randomSettings([`${name}-1`, `${name}-2`, `${name}-own`]);
  await fc.assert(
    fc.asyncProperty(settingsFrom('a'), settingsFrom('b'), async (one, other) => {
      const service = createSyncService();
      const devices = [createSyncDevice(service, 'a', one), createSyncDevice(service, 'b', other)];
      await settle(devices);
      const [first, second] = await Promise.all(devices.map(settingsOf));
      expect(second).toEqual(first);
      await expectSilence(service, devices);
      expect(service.malformed).toEqual([]);
    }),
    { numRuns: 100 },
  );
});
