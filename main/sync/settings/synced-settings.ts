import { accountGroupFields, accountGroupId } from '../../../shared/accounts/account-group.ts';
import { normalizeBadgeColor, normalizeEmoji } from '../../../shared/accounts/badge.ts';
import { normalizeMailboxAppearance } from '../../../shared/accounts/mailbox-appearance.ts';
import { DEFAULT_APPEARANCE, normalizeAppearancePatch } from '../../../shared/appearance/appearance.ts';
import { MAX_TEMPLATES } from '../../../shared/compose/compose-preferences.ts';
import { normalizeSenderDisplayName } from '../../../shared/compose/sender-display-name.ts';
import {
  MAX_SIGNATURE_TEMPLATES,
  normalizeSignatureSettings,
  type SignatureSettings,
} from '../../../shared/compose/signature.ts';
import { exactDomain, exactSender } from '../../../shared/mail/external-images.ts';
import { notificationPreferences } from '../../../shared/notices/notification-preferences.ts';
import type { JsonRecord } from '../../../shared/records.ts';
import {
  MAIL_RULE_LIMIT,
  type MailRule,
  mailRules as readMailRules,
} from '../../../shared/rules/mail-rule.ts';
import { MAX_SEARCHES, publicSavedSearches, type SavedSearch } from '../../../shared/search/saved-search.ts';
import { validatePreferences } from '../../settings/valid-compose-preferences.ts';
import {
  type Box,
  byMailbox,
  type Form,
  fields,
  leaf,
  list,
  listByMailbox,
  mailboxes,
  record,
  texts,
} from './form.ts';
import {
  appearance,
  folderMarks,
  imagePolicies,
  type Keeping,
  keptAlike,
  mailRules,
  ownLooks,
  senderNames,
  sharedLooks,
} from './profile-settings.ts';
import { type Address, stepsOf } from './values.ts';

const refused = () => new Error('Another version has written this.');
/** Reads what the rest of the program accepts, and refuses everything else. */
const checked = <Value>(value: Value | null | undefined): Value => {
  if (value === undefined || value === null) throw refused();
  return value;
};
const eachOf = (names: readonly string[], read: (name: string, value: unknown) => unknown) =>
  Object.fromEntries(names.map((name) => [name, leaf((value) => read(name, value))]));

const tooLong = (max: number) => (next: unknown, before: unknown) =>
  JSON.stringify(next).length <= Math.max(max, JSON.stringify(before).length) ? undefined : 'full';
/** Counts the chosen signatures that aren't there. */
function danglingIn(settings: unknown): number {
  const { templates = [], accounts = {}, groups = {} } = settings as Partial<SignatureSettings>;
  const ids = new Set<unknown>(templates.map((template) => template?.id));
  const chosen = [...Object.values(accounts).map((account) => account?.templateId), ...Object.values(groups)];
  return chosen.filter((id) => typeof id === 'string' && !ids.has(id)).length;
}

const badge = { emoji: leaf(normalizeEmoji), color: leaf(normalizeBadgeColor) };

const { accountIds: _, ...notices } = notificationPreferences({}, []);

const signatures = (settings: Partial<SignatureSettings>) =>
  normalizeSignatureSettings({ templates: [], accounts: {}, groups: {}, ...settings });
const SAMPLE = {
  id: '00000000-0000-4000-8000-000000000000',
  name: 'x',
  blocks: [{ type: 'text', text: 'x', style: 'normal' }],
};
const readTemplate = (name: string, value: unknown) =>
  (signatures({ templates: [{ ...SAMPLE, [name]: value } as never] }).templates[0] as JsonRecord)[name];

const search = leaf(
  (stored, { known }) => {
    const { criteria, ...rest } = checked(publicSavedSearches([stored])[0]);
    if (criteria.accountId === undefined) return { ...rest, criteria };
    return { ...rest, criteria: { ...criteria, accountId: checked(known.get(criteria.accountId)) } };
  },
  (value, { stored }) => {
    const { criteria, ...rest } = value as SavedSearch;
    const { accountId } = criteria;
    return {
      ...rest,
      criteria: { ...criteria, ...(accountId && { accountId: checked(stored.get(accountId)) }) },
    };
  },
);
const rule = leaf(
  (stored, { known }) => {
    const [read] = readMailRules(
      [stored],
      [...known.keys()].map((id) => ({ id })),
      true,
    );
    return { ...read, accountId: known.get(read?.accountId ?? '') };
  },
  (value, { stored }) => ({
    ...(value as MailRule),
    accountId: checked(stored.get((value as MailRule).accountId)),
  }),
);

type Setting = {
  /** The name shown to the user. */
  label: string;
  /** How the services store it, which serves reading and writing. */
  form: Box;
  /** Where a profile keeps it, unless it is stored there in the same form, under the same name. */
  kept?: Keeping;
  /** Set if it travels in one way only, whatever mailbox it concerns. */
  only?: 'copy' | 'document';
  /** The path of the entries of which two computers can have made equal ones. `*` stands for any step. */
  twins?: string[];
};

/** Every setting that travels. A new one is another entry. */
export const SETTINGS = {
  appearance: {
    label: 'Тема и оформление',
    kept: appearance,
    form: fields(
      eachOf(Object.keys(DEFAULT_APPEARANCE), (name, value) =>
        checked((normalizeAppearancePatch({ [name]: value }) as JsonRecord)[name]),
      ),
      { empty: DEFAULT_APPEARANCE },
    ),
  },
  accountGroups: {
    label: 'Группы аккаунтов',
    twins: ['*'],
    form: list(
      fields(
        {
          name: leaf((name) => accountGroupFields({ name, parentId: null, accountIds: [] }).name),
          parentId: leaf(accountGroupId),
          ...badge,
          accountIds: mailboxes,
        },
        { empty: { parentId: null, accountIds: [] }, needs: ['name'] },
      ),
      100,
    ),
  },
  mailRules: {
    label: 'Почтовые правила',
    kept: mailRules,
    only: 'copy',
    twins: ['*'],
    form: list(rule, MAIL_RULE_LIMIT),
  },
  externalImagePreferences: {
    label: 'Загрузка внешних изображений',
    kept: imagePolicies,
    form: byMailbox(
      fields(
        {
          mode: leaf((mode) => checked(['trusted', 'allow'].find((known) => known === mode))),
          senders: texts((sender) => exactSender(sender)?.address, { max: 40 }),
          domains: texts(exactDomain, { max: 40 }),
        },
        { empty: { mode: 'block', senders: [], domains: [] } },
      ),
    ),
  },
  folderAppearances: {
    label: 'Оформление папок',
    kept: folderMarks,
    form: byMailbox(record(fields(badge))),
  },
  notificationPreferences: {
    label: 'Уведомления',
    only: 'copy',
    form: fields(
      {
        ...eachOf(Object.keys(notices), (name, value) => {
          const read = (notificationPreferences({ [name]: value }, []) as JsonRecord)[name];
          return checked(read === value ? value : undefined);
        }),
        accountIds: mailboxes,
      },
      { empty: { ...notices, accountIds: [] } },
    ),
  },
  savedSearches: { label: 'Сохранённые поиски', twins: ['*'], form: list(search, MAX_SEARCHES) },
  composePreferences: {
    label: 'Настройки редактора писем',
    twins: ['*', 'templates', '*'],
    form: listByMailbox(
      fields(
        {
          signature: leaf((signature) => validatePreferences({ signature, templates: [] }).signature),
          templates: list(
            leaf((entry) => validatePreferences({ signature: '', templates: [entry] }).templates[0]),
            MAX_TEMPLATES,
          ),
        },
        { empty: { signature: '', templates: [], recipients: [] }, trouble: tooLong(64 * 1024) },
      ),
    ),
  },
  mailSignatures: {
    label: 'Подписи писем',
    twins: ['templates', '*'],
    form: fields(
      {
        templates: list(
          fields(eachOf(['name', 'blocks'], readTemplate), { needs: ['name', 'blocks'] }),
          MAX_SIGNATURE_TEMPLATES,
        ),
        accounts: byMailbox(
          fields(
            {
              templateId: leaf((id) => (id === null ? null : accountGroupId(id))),
              ...eachOf(['title', 'website', 'personalUrl'], (name, value) => {
                const account = { title: '', website: '', personalUrl: '', [name]: value } as never;
                return (signatures({ accounts: { a: account } }).accounts.a as JsonRecord)[name];
              }),
            },
            { empty: { title: '', website: '', personalUrl: '' } },
          ),
        ),
        groups: record(leaf(accountGroupId)),
      },
      {
        empty: { templates: [], accounts: {}, groups: {} },
        trouble: (next, before) =>
          tooLong(190 * 1024)(next, before) ??
          (danglingIn(next) > danglingIn(before) ? 'dangling' : undefined),
      },
    ),
  },
  railFavoriteAccounts: { label: 'Избранные аккаунты', form: mailboxes },
  mailboxAppearance: {
    label: 'Оформление ящиков',
    kept: sharedLooks,
    only: 'document',
    form: byMailbox(
      fields(
        eachOf(
          ['name', 'emoji', 'color'],
          (name, value) => (normalizeMailboxAppearance({ [name]: value }) as JsonRecord)[name],
        ),
      ),
    ),
  },
  senderDisplayNames: {
    label: 'Имена отправителей',
    kept: senderNames,
    only: 'document',
    form: byMailbox(leaf((name) => checked(normalizeSenderDisplayName(name)))),
  },
  /** Compared here, and stored with the accounts. */
  mailboxes: {
    label: 'Ящики',
    kept: ownLooks,
    only: 'copy',
    form: byMailbox(fields({ displayName: leaf((name) => name), ...badge })),
  },
} satisfies Record<string, Setting>;

export const ALL_SETTINGS = Object.entries<Setting>(SETTINGS).map(([name, setting]) => ({
  name,
  kept: keptAlike(name),
  ...setting,
}));

/** All settings together: the form of a server copy, of the shared document and of a profile's settings. */
export const ALL: Form = fields(Object.fromEntries(ALL_SETTINGS.map(({ name, form }) => [name, form])));

export const sectionOf = (address: Address) => stepsOf(address)[0] ?? '';
const settingAt = (address: Address) => (SETTINGS as Record<string, Setting>)[sectionOf(address)];
export const labelOf = (address: Address) => settingAt(address)?.label ?? '';
export const isOnlyIn = (way: 'copy' | 'document', address: Address) => settingAt(address)?.only === way;
