import { hash } from 'node:crypto';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import { publicAccountGroups } from '../../../shared/accounts/account-group.ts';
import { isRecord, type JsonRecord } from '../../../shared/records.ts';
import { UserError } from '../../../shared/user-error.ts';
import { membersOf, type ProfileDocument } from '../../profile/profile-document.ts';
import { groupsWithAncestors } from './account-groups.ts';
import {
  idOf,
  type Mailboxes,
  type Place,
  readSetting,
  type SyncedSetting,
  storedIn,
} from './setting-contract.ts';
import { changedSettings } from './setting-sections.ts';
import { type SyncSettings, settingsInCopy } from './synced-settings.ts';

type Accounts = readonly Pick<MailAccount, 'email'>[];

const SETTINGS: [string, SyncedSetting<object>][] = Object.entries(settingsInCopy);

/** Returns the settings of a profile in their portable form. */
export function captureSyncSettings(profile: ProfileDocument): SyncSettings {
  const { accounts, configuredComposeAccounts: configured } = profile;
  const ids = new Map(accounts.map((account) => [account.id, refFor(account)]));
  // For mailboxes that are or were connected for all devices, these settings are stored elsewhere.
  const present = { ...profile };
  for (const name of ['folderAppearances', 'externalImagePreferences'] as const) {
    const own = settingsInCopy[name].own?.(profile, { refs: ids, localGroupIds: new Set() });
    if (profile[name] || Object.keys(own ?? {}).length > 0) Object.assign(present, { [name]: own });
  }
  return readSettings(present, ids, new Set(Array.isArray(configured) ? configured : []));
}

/** Returns the readable settings of a server copy with these accounts. */
export function normalizeSyncSettings(settings: unknown, accounts: Accounts): SyncSettings {
  if (!isRecord(settings)) throw new UserError('Серверная копия содержит некорректные настройки.');
  const references = accounts.map(refFor);
  return readSettings(settings, new Map(references.map((reference) => [reference, reference])));
}

/** Replaces the settings of the accounts that both sides have. `sourceAccounts` are those of the copy. */
export function applySyncSettings(
  profile: ProfileDocument,
  settings: SyncSettings,
  sourceAccounts: Accounts,
): void {
  const own = new Map(profile.accounts.map((account) => [refFor(account), account.id]));
  const ids = new Map(
    sourceAccounts.flatMap((account) => {
      const id = own.get(refFor(account));
      return id === undefined ? [] : [[refFor(account), id] as const];
    }),
  );
  const incoming = readSettings(settings, ids);
  const place = placeFor(profile, incoming, new Set(ids.values()));
  for (const [name, setting] of SETTINGS) {
    const value = (incoming as Record<string, object>)[name];
    if (value)
      membersOf(profile)[name] = setting.write(storedIn(membersOf(profile), name, setting), value, place);
  }
}

/** Returns the portable name of an account: a hash, which is the same on every computer. */
export function refFor({ email }: Pick<MailAccount, 'email'>): string {
  return hash('sha256', email.toLowerCase());
}

export const changedCopy = (stored: JsonRecord, before: SyncSettings, changes: SyncSettings) =>
  changedSettings(stored, SETTINGS, before, changes);

/** Returns the readable settings with translated mailbox ids. */
export function readSettings(
  settings: JsonRecord,
  ids: Mailboxes['ids'],
  configured?: ReadonlySet<unknown>,
): SyncSettings {
  const mailboxes: Mailboxes = { ids, isShared: false, ...(configured && { configured }) };
  return Object.fromEntries(
    SETTINGS.flatMap(([name, setting]) => {
      const value = readSetting(settings[name], setting, mailboxes);
      return value ? [[name, value]] : [];
    }),
  );
}

/** Groups with a local account stay, together with their ancestors. */
function placeFor(profile: ProfileDocument, incoming: SyncSettings, mailboxes: ReadonlySet<string>): Place {
  const known = new Set(profile.accounts.map(idOf));
  const isOther = (id: string) => known.has(id) && !mailboxes.has(id);
  const groups = publicAccountGroups(profile);
  const decided = new Set(incoming.accountGroups?.map(idOf));
  const localGroupIds = groupsWithAncestors(
    groups.filter(({ id }) => !decided.has(id)),
    ({ accountIds }) => accountIds.some(isOther),
  );
  const formerlyShared = groupsWithAncestors(groups, ({ accountIds }) =>
    accountIds.some((id) => mailboxes.has(id)),
  );
  const ownGroupIds = localGroupIds.difference(formerlyShared);
  return { profile, isShared: false, mailboxes, isOther, localGroupIds, ownGroupIds };
}
