import { accountGroupFields, accountGroupId } from '../../../shared/accounts/account-group.ts';
import { normalizeMailboxAppearance } from '../../../shared/accounts/mailbox-appearance.ts';
import { DEFAULT_APPEARANCE, normalizeAppearancePatch } from '../../../shared/appearance/appearance.ts';
import { MAX_TEMPLATES } from '../../../shared/compose/compose-preferences.ts';
import { normalizeSenderDisplayName } from '../../../shared/compose/sender-display-name.ts';
import { exactDomain, exactSender } from '../../../shared/mail/external-images.ts';
import { notificationPreferences } from '../../../shared/notices/notification-preferences.ts';
import type { JsonRecord } from '../../../shared/records.ts';
import { MAIL_RULE_LIMIT } from '../../../shared/rules/mail-rule.ts';
import { MAX_SEARCHES } from '../../../shared/search/saved-search.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { MAX_TEMPLATES_BYTES, validatePreferences } from '../../settings/valid-compose-preferences.ts';
import {
  above,
  type Box,
  byMailbox,
  type Form,
  fields,
  list,
  listByMailbox,
  mailboxes,
  record,
  texts,
} from './form.ts';
import { type Keeping, keptAlike, mailRules, ownLooks, senderNames } from './profile-settings.ts';
import {
  badge,
  bytesOf,
  checked,
  displacedSignature,
  eachOf,
  isFullOfSignatures,
  readSignatureField,
  readTemplateField,
  rule,
  search,
  servedRules,
  withChosenSignatures,
  withNumbers,
  withoutCircles,
} from './single-settings.ts';
import type { Address, Change } from './values.ts';

const { accountIds: _, ...notices } = notificationPreferences({}, []);

type Setting = {
  /** The name shown to the user. */
  label: string;
  /** How the services store it, which serves reading and writing. */
  form: Box;
  /** How a profile keeps it, unless it is stored there in the same form, under the same name. */
  kept?: Keeping;
  /** Set if it travels in one way only, whatever mailbox it concerns. */
  only?: 'copy' | 'document';
  /** Says which values the copy doesn't have, because another part of the program syncs them. */
  syncedElsewhere?(profile: ProfileDocument): (address: Address, accountId: string) => boolean;
  /** Whether an entry stays that one side has deleted and the other changed. Otherwise the user is asked. */
  outlivesDeletion?(profile: ProfileDocument): boolean;
  /** At the first meeting theirs wins. Returns the changes that keep our value in another place. */
  displaced?(own: Change): Change[];
  /** Gets the values that both sides will have, theirs first. Returns the changes that make them fit together. */
  together?(values: readonly Change[]): Change[];
  /** Adds our entries that the service's choices name. `travels`: it gets all entries, not only the chosen ones. */
  complete?(theirs: JsonRecord, own: unknown, travels: boolean): JsonRecord;
};

/** Every setting that travels. A new one is another entry. */
export const SETTINGS = {
  appearance: {
    label: 'Тема и оформление',
    form: fields(
      eachOf(Object.keys(DEFAULT_APPEARANCE), (name, value) =>
        checked((normalizeAppearancePatch({ [name]: value }) as JsonRecord)[name]),
      ),
      { empty: DEFAULT_APPEARANCE },
    ),
  },
  accountGroups: {
    label: 'Группы аккаунтов',
    together: withoutCircles,
    form: list(
      fields(
        {
          name: (name) => accountGroupFields({ name, parentId: null, accountIds: [] }).name,
          parentId: accountGroupId,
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
    syncedElsewhere: servedRules,
    // A rule can also be gone because the service has it, or no longer has it.
    outlivesDeletion: ({ mailRulesAtService }) => mailRulesAtService !== undefined,
    only: 'copy',
    form: list(rule, MAIL_RULE_LIMIT),
  },
  externalImagePreferences: {
    label: 'Загрузка внешних изображений',
    form: byMailbox(
      fields(
        {
          mode: (mode) => checked(['trusted', 'allow'].find((known) => known === mode)),
          senders: texts((sender) => exactSender(sender)?.address, 40),
          domains: texts(exactDomain, 40),
        },
        { empty: { mode: 'block', senders: [], domains: [] } },
      ),
    ),
  },
  folderAppearances: {
    label: 'Оформление папок',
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
  savedSearches: {
    label: 'Сохранённые поиски',
    together: withNumbers,
    form: list(search, MAX_SEARCHES),
  },
  composePreferences: {
    label: 'Настройки редактора писем',
    displaced: displacedSignature,
    form: listByMailbox(
      fields(
        {
          signature: (signature) => validatePreferences({ signature, templates: [] }).signature,
          templates: list(
            (entry) => validatePreferences({ signature: '', templates: [entry] }).templates[0],
            MAX_TEMPLATES,
          ),
        },
        {
          empty: { signature: '', templates: [], recipients: [] },
          isFull: above(MAX_TEMPLATES_BYTES, ({ templates }: JsonRecord) => bytesOf(templates)),
        },
      ),
    ),
  },
  mailSignatures: {
    label: 'Подписи писем',
    complete: withChosenSignatures,
    form: fields(
      {
        templates: list(fields(eachOf(['name', 'blocks'], readTemplateField), { needs: ['name', 'blocks'] })),
        accounts: byMailbox(
          fields(
            {
              templateId: (id) => (id === null ? null : accountGroupId(id)),
              ...eachOf(['title', 'website', 'personalUrl'], readSignatureField),
            },
            { empty: { title: '', website: '', personalUrl: '' } },
          ),
        ),
        groups: record(accountGroupId),
      },
      {
        empty: { templates: [], accounts: {}, groups: {} },
        // Without room for a signature, the choices of it stay here, too.
        isFull: isFullOfSignatures,
      },
    ),
  },
  railFavoriteAccounts: { label: 'Избранные аккаунты', form: mailboxes },
  mailboxAppearance: {
    label: 'Оформление ящиков',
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
    form: byMailbox((name) => checked(normalizeSenderDisplayName(name))),
  },
  /** A server copy keeps them in its accounts. */
  mailboxes: {
    label: 'Ящики',
    kept: ownLooks,
    only: 'copy',
    form: byMailbox(fields({ displayName: (name) => name, ...badge })),
  },
} satisfies Record<string, Setting>;

export const ALL_SETTINGS = Object.entries<Setting>(SETTINGS).map(([name, setting]) => ({
  name,
  kept: keptAlike(name),
  ...setting,
}));

/** All settings together: the form of a server copy, of the shared document and of a profile's settings. */
export const ALL: Form = fields(Object.fromEntries(ALL_SETTINGS.map(({ name, form }) => [name, form])));

export function sectionOf(address: Address): string {
  const end = address.indexOf('\n');
  return end < 0 ? address : address.slice(0, end);
}
export const settingAt = (address: Address) => (SETTINGS as Record<string, Setting>)[sectionOf(address)];
/** Returns the names of the settings that these places are in, always in the same order. */
export function labelsOf(places: readonly Address[]): string[] {
  const sections = new Set(places.map(sectionOf));
  return ALL_SETTINGS.flatMap(({ name, label }) => (sections.has(name) ? [label] : []));
}
