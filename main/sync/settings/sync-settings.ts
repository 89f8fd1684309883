import type { MailAccount } from '../../../shared/accounts/account.ts';
import { isRecord } from '../../../shared/records.ts';
import { UserError } from '../../../shared/user-error.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { refFor, remapSettings, type SyncSettings } from './portable-settings.ts';
import { replaceSettings } from './replace-settings.ts';

export type { SyncSettings } from './portable-settings.ts';

/** What the user reads about each section, in the fixed order of sections. */
export const settingLabels: Readonly<Record<keyof SyncSettings, string>> = {
  appearance: 'Тема и оформление',
  accountGroups: 'Группы аккаунтов',
  mailRules: 'Почтовые правила',
  externalImagePreferences: 'Загрузка внешних изображений',
  folderAppearances: 'Оформление папок',
  notificationPreferences: 'Уведомления',
  savedSearches: 'Сохранённые поиски',
  composePreferences: 'Настройки редактора писем',
  mailSignatures: 'Подписи писем',
  railFavoriteAccounts: 'Избранные аккаунты',
};

/** The sections that the document shared with the browser carries as well. */
export const workspaceSettingSections = [
  'accountGroups',
  'savedSearches',
  'railFavoriteAccounts',
  'mailSignatures',
  'composePreferences',
  'folderAppearances',
  'externalImagePreferences',
] as const satisfies readonly (keyof SyncSettings)[];

type Accounts = readonly Pick<MailAccount, 'email'>[];

/** The settings of this computer as they travel. */
export function captureSyncSettings(profile: ProfileDocument): SyncSettings {
  const { accounts, configuredComposeAccounts: configured } = profile;
  return remapSettings({
    settings: profile,
    accounts,
    targets: new Map(accounts.map((account) => [account.id, refFor(account)])),
    configured: new Set(Array.isArray(configured) ? configured : []),
  });
}

/** The usable part of settings that came with a copy of these accounts. */
export function normalizeSyncSettings(settings: unknown, accounts: Accounts): SyncSettings {
  if (!isRecord(settings)) throw new UserError('Серверная копия содержит некорректные настройки.');
  const references = accounts.map(refFor);
  return remapSettings({
    settings,
    accounts: references.map((id) => ({ id })),
    targets: new Map(references.map((reference) => [reference, reference])),
  });
}

/**
 * Writes settings into a profile. They replace those of the accounts that both sides have; what belongs to an account
 * that only this computer has stays. `sourceAccounts` are those of the copy that the settings come with.
 */
export function applySyncSettings(
  profile: ProfileDocument,
  settings: SyncSettings,
  sourceAccounts: Accounts,
): void {
  const own = new Map(profile.accounts.map((account) => [refFor(account), account.id]));
  const references = sourceAccounts.map(refFor);
  const targets = new Map(
    references.flatMap((reference) => {
      const id = own.get(reference);
      return id === undefined ? [] : [[reference, id] as const];
    }),
  );
  const incoming = remapSettings({ settings, accounts: references.map((id) => ({ id })), targets });
  replaceSettings(profile, incoming, new Set(targets.values()));
}
