import { accountImagePolicy } from '../../main/settings/image-policies.ts';
import { mailboxAppearances } from '../../main/settings/mailbox-appearances.ts';
import { SETTINGS } from '../../main/sync/settings/synced-settings.ts';
import type { MailAccount } from '../../shared/accounts/account.ts';
import { publicAccountGroups } from '../../shared/accounts/account-group.ts';
import { DEFAULT_APPEARANCE } from '../../shared/appearance/appearance.ts';
import { notificationPreferences } from '../../shared/notices/notification-preferences.ts';
import { publicSavedSearches } from '../../shared/search/saved-search.ts';
import { withoutMaker } from './actions.ts';
import type { UsedComputer } from './used-computer.ts';

/** A single setting that a person can change, with its value. */
export type ShownSetting = {
  /** The name that the program uses when it asks about a conflict. */
  section: string;
  /** The address of the mailbox to which the setting belongs, if any. */
  mailbox?: string | undefined;
  name: string;
  value: string;
};

const titles = Object.fromEntries(
  Object.entries(SETTINGS).map(([section, { label }]) => [section, label]),
) as Record<keyof typeof SETTINGS, string>;
const CONTACTS = 'Контакты';
export const MAILBOXES = 'Ящики';

/** If one computer opens a mailbox itself and another through the service, these are two mailboxes with separate settings. */
export const nameOf = ({ email, provider, cloudConnection }: MailAccount) =>
  cloudConnection && provider === 'custom' ? `${email} через сервис` : email;

/**
 * Returns all settings that a computer's windows show, without those that have their default values. `numbered` remembers
 * the searches that have got a number on any computer.
 */
export async function shownSettings(
  { store, rules, contacts }: UsedComputer,
  numbered: Set<string>,
): Promise<ShownSetting[]> {
  const profile = await store.load();
  const { accounts } = profile;
  const shown: ShownSetting[] = [];
  const show = (section: string, accountId: string | undefined, name: string, value: unknown) => {
    const account = accounts.find(({ id }) => id === accountId);
    const isHere = accountId === undefined || account !== undefined;
    if (value && isHere)
      shown.push({ section, mailbox: account && nameOf(account), name, value: withoutMaker(String(value)) });
  };

  const looks = mailboxAppearances(profile);
  for (const { id, email, displayName, color } of accounts) {
    const title = looks[id]?.name ?? displayName;
    if (!email.startsWith(`${title}@`)) show(MAILBOXES, id, 'название', title);
    show(MAILBOXES, id, 'цвет', looks[id]?.color ?? color);
    for (const [path, mark] of Object.entries(profile.folderAppearances?.[id] ?? {})) {
      show(titles.folderAppearances, id, path, mark.color);
    }
    const { mode, senders = [] } = accountImagePolicy(profile, id) ?? {};
    if (mode !== 'block') show(titles.externalImagePreferences, id, 'режим', mode ?? '');
    for (const sender of senders) show(titles.externalImagePreferences, id, sender, 'да');
  }
  for (const id of profile.railFavoriteAccounts ?? [])
    show(titles.railFavoriteAccounts, id, 'избранный', 'да');
  const searches = publicSavedSearches(profile.savedSearches);
  for (const { id, name, criteria } of searches) {
    // Of two searches with one name, the later one has a number, and keeps it when the other is deleted.
    const plain = name.replace(/ \(\d+\)$/, '');
    if (searches.some((other) => other.id !== id && other.name === plain)) numbered.add(id);
    const shownName = numbered.has(id) ? plain : name;
    show(titles.savedSearches, criteria.accountId, id, `${shownName}: ${criteria.query}`);
  }
  for (const group of publicAccountGroups(profile)) {
    show(titles.accountGroups, undefined, group.id, group.name);
    show(titles.accountGroups, undefined, `${group.id} внутри`, group.parentId);
    for (const id of group.accountIds) show(titles.accountGroups, id, `в ${group.id}`, 'да');
  }
  for (const { accountId, signature, templates } of profile.composePreferences ?? []) {
    show(titles.composePreferences, accountId, 'подпись', signature);
    for (const { id, text } of templates) show(titles.composePreferences, accountId, id, text);
  }
  const signatures = profile.mailSignatures ?? { templates: [], accounts: {}, groups: {} };
  for (const { id, blocks } of signatures.templates) {
    show(titles.mailSignatures, undefined, id, JSON.stringify(blocks));
  }
  for (const [accountId, { templateId }] of Object.entries(signatures.accounts)) {
    show(titles.mailSignatures, accountId, 'выбранная', templateId);
  }
  for (const [groupId, templateId] of Object.entries(signatures.groups)) {
    show(titles.mailSignatures, undefined, `для ${groupId}`, templateId);
  }
  for (const { id, accountId, from } of rules) show(titles.mailRules, accountId, id, from);
  const notices = notificationPreferences(profile.notificationPreferences, accounts);
  for (const id of notices.accountIds) show(titles.notificationPreferences, id, 'новые письма', 'да');
  if (notices.quietStart !== '22:00') {
    show(titles.notificationPreferences, undefined, 'тихо с', notices.quietStart);
  }
  const { theme } = profile.appearance ?? DEFAULT_APPEARANCE;
  if (theme !== DEFAULT_APPEARANCE.theme) show(titles.appearance, undefined, 'тема', theme);
  for (const { id, name } of contacts) show(CONTACTS, undefined, id, name);
  return shown;
}
