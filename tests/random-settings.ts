import fc from 'fast-check';
import type { ProfileDocument } from '../main/profile/profile-document.ts';
import type { AccountGroup } from '../shared/accounts/account-group.ts';
import { DEFAULT_APPEARANCE } from '../shared/appearance/appearance.ts';

/** Only few ids and names, so that two random profiles often have groups, searches and folders in common. */
const id = (kind: number) => (number: number) => `00000000-0000-4000-8000-00000000${kind}00${number}`;
const IDS = { group: [1, 2, 3].map(id(1)), search: [1, 2, 3].map(id(2)), template: [1, 2].map(id(3)) };
const NAMES = ['Работа', 'Дом', 'Счета'];
/** A folder may be named like a hidden member of every object. */
const PATHS = ['Work', 'Счета/2024', '__proto__'];

const oneOf = <Value>(...values: Value[]) => fc.constantFrom(...values);
const badge = fc.oneof(
  oneOf({ emoji: '📁' }, { color: '#aabbcc' }, { emoji: '🏠', color: '#112233' }),
  fc.constant({}),
);
const record = <Value>(
  keys: readonly string[],
  value: fc.Arbitrary<Value>,
): fc.Arbitrary<Record<string, Value>> =>
  fc
    .tuple(fc.subarray([...keys]), fc.array(value, { minLength: keys.length, maxLength: keys.length }))
    .map(([chosen, values]) => Object.fromEntries(chosen.map((key, index) => [key, values[index] as Value])));

/** Generates every setting that a user may have for these accounts, as the program stores it. */
export function randomSettings(
  accountIds: readonly string[],
): fc.Arbitrary<Omit<ProfileDocument, 'accounts'>> {
  const accounts = fc.subarray([...accountIds]);
  const account = fc.constantFrom(...accountIds);
  const groups = fc
    .tuple(
      fc.subarray(IDS.group),
      fc.array(fc.tuple(oneOf(...NAMES), accounts, badge, fc.boolean()), { minLength: 3, maxLength: 3 }),
    )
    .map(([ids, fields]) =>
      ids.map((groupId, index): AccountGroup => {
        const [name, members, mark, isNested] = fields[index] ?? [NAMES[0] ?? '', [], {}, false];
        return {
          id: groupId,
          name,
          parentId: (isNested && ids[index - 1]) || null,
          accountIds: members,
          ...mark,
        };
      }),
    );
  const searches = record(
    IDS.search,
    fc.record({
      folder: oneOf('INBOX', 'starred'),
      query: oneOf('счёт', 'отчёт'),
      scope: fc.option(account, { nil: undefined }),
    }),
  ).map((found) =>
    Object.entries(found).map(([searchId, { scope, ...criteria }]) => ({
      id: searchId,
      name: `Поиск ${searchId.at(-1)}`,
      criteria: { ...criteria, ...(scope && { accountId: scope }) },
    })),
  );
  const compose = record(
    accountIds,
    fc.record({
      signature: oneOf('', 'Анна'),
      templates: fc.subarray([{ id: 't1', name: 'Ответ', subject: '', text: 'Спасибо' }]),
      recipients: fc.subarray(['boris@mail.ru']),
    }),
  ).map((entries) => Object.entries(entries).map(([accountId, entry]) => ({ accountId, ...entry })));
  const signatures = fc
    .tuple(
      fc.subarray(IDS.template),
      oneOf('С уважением', 'Пока'),
      record(accountIds, fc.tuple(fc.nat(2), oneOf('', 'Директор'))),
      record(IDS.group, fc.nat(1)),
    )
    .map(([ids, text, chosen, grouped]) => ({
      templates: ids.map((templateId) => ({
        id: templateId,
        name: 'Подпись',
        blocks: [{ type: 'text' as const, text, style: 'normal' as const }],
      })),
      accounts: Object.fromEntries(
        Object.entries(chosen).map(([accountId, [choice, title]]) => [
          accountId,
          { ...(choice < 2 && { templateId: ids[choice] ?? null }), title, website: '', personalUrl: '' },
        ]),
      ),
      groups: Object.fromEntries(
        Object.entries(grouped).flatMap(([groupId, choice]) => (ids[choice] ? [[groupId, ids[choice]]] : [])),
      ),
    }));
  const rules = record(['r1', 'r2'], fc.tuple(account, fc.boolean())).map((found) =>
    Object.entries(found).map(([ruleId, [accountId, enabled]]) => ({
      id: ruleId,
      accountId,
      from: 'boris',
      subject: '',
      action: 'read' as const,
      enabled,
    })),
  );
  const settings = fc.record(
    {
      appearance: fc.record({ theme: oneOf('dark', 'light'), focus: fc.boolean() }).map((look) => ({
        ...DEFAULT_APPEARANCE,
        ...(look as { theme: 'dark' | 'light'; focus: boolean }),
      })),
      accountGroups: groups,
      mailRules: rules,
      externalImagePreferences: record(
        accountIds,
        fc.record({
          mode: oneOf('block' as const, 'trusted' as const, 'allow' as const),
          senders: fc.subarray(['boris@mail.ru']),
          domains: fc.constant<string[]>([]),
        }),
      ),
      folderAppearances: record(
        accountIds,
        record(
          PATHS,
          badge.filter((mark) => Object.keys(mark).length > 0),
        ),
      ),
      notificationPreferences: fc.record({
        accountIds: accounts,
        quietEnabled: fc.boolean(),
        quietStart: fc.constant('22:00'),
        quietEnd: fc.constant('08:00'),
        showPreview: fc.boolean(),
      }),
      savedSearches: searches,
      composePreferences: compose,
      configuredComposeAccounts: accounts,
      mailSignatures: signatures,
      railFavoriteAccounts: accounts,
    },
    { requiredKeys: [] },
  );
  return settings.map(({ mailSignatures, ...others }) => {
    if (!mailSignatures) return others;
    const known = new Set(others.accountGroups?.map((group) => group.id));
    const grouped = Object.entries(mailSignatures.groups).filter(([groupId]) => known.has(groupId));
    return { ...others, mailSignatures: { ...mailSignatures, groups: Object.fromEntries(grouped) } };
  });
}
