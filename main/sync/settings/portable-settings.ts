import { hash } from 'node:crypto';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import { type AccountGroup, publicAccountGroups } from '../../../shared/accounts/account-group.ts';
import { type AppearancePreferences, normalizeAppearance } from '../../../shared/appearance/appearance.ts';
import type { ComposePreferences } from '../../../shared/compose/compose-preferences.ts';
import { normalizeSignatureSettings, type SignatureSettings } from '../../../shared/compose/signature.ts';
import {
  type ExternalImagePreferences,
  normalizeExternalImagePreferences,
} from '../../../shared/mail/external-images.ts';
import type { FolderAppearances } from '../../../shared/mail/folder.ts';
import {
  type NotificationPreferences,
  notificationPreferences,
} from '../../../shared/notices/notification-preferences.ts';
import { isRecord, type JsonRecord } from '../../../shared/records.ts';
import { type MailRule, mailRules } from '../../../shared/rules/mail-rule.ts';
import { publicSavedSearches, type SavedSearch } from '../../../shared/search/saved-search.ts';
import { cleanFolderAppearances } from '../../settings/folder-appearances.ts';
import { validatePreferences } from '../../settings/valid-compose-preferences.ts';

/** Signature and templates of one account. Whom it wrote to stays on the computer. */
export type PortableComposePreferences = Omit<ComposePreferences, 'recipients'>;

/** The settings that travel between computers. They name an account by the hash of its address, never by its id. */
export type SyncSettings = {
  appearance?: AppearancePreferences;
  accountGroups?: AccountGroup[];
  mailRules?: MailRule[];
  externalImagePreferences?: Record<string, ExternalImagePreferences>;
  folderAppearances?: FolderAppearances;
  notificationPreferences?: NotificationPreferences;
  savedSearches?: SavedSearch[];
  composePreferences?: PortableComposePreferences[];
  mailSignatures?: SignatureSettings;
  railFavoriteAccounts?: string[];
};

type SettingsSource = {
  settings: JsonRecord;
  /** The accounts that the settings may name, by the ids that they name them with. */
  accounts: readonly { id: string }[];
  /** Those ids to the ones wanted. What belongs to any other account is left out. */
  targets: ReadonlyMap<string, string>;
  /** The accounts whose compose preferences were saved on purpose, even when they are empty. */
  configured?: ReadonlySet<unknown>;
};

/** The same for an address on every computer, and of no use for finding the address out of a short list. */
export function refFor({ email }: Pick<MailAccount, 'email'>): string {
  return hash('sha256', email.toLowerCase());
}

/** The usable part of settings from anywhere, in the fixed order of sections, with the ids of their accounts translated. */
export function remapSettings({ settings, accounts, targets, configured }: SettingsSource): SyncSettings {
  const mappedIds = (ids: unknown) =>
    Array.isArray(ids) ? [...new Set(ids.flatMap((id) => targets.get(id) ?? []))] : [];
  const mappedEntries = <Entry extends { accountId: string }>(entries: readonly Entry[]) =>
    entries.flatMap((entry) => {
      const accountId = targets.get(entry.accountId);
      return accountId === undefined ? [] : [{ ...entry, accountId }];
    });
  const mappedRecords = <Entry>(record: JsonRecord, read: (entry: unknown) => Entry) =>
    Object.fromEntries(
      accounts.flatMap(({ id }) => {
        const target = targets.get(id);
        return target !== undefined && Object.hasOwn(record, id) ? [[target, read(record[id])]] : [];
      }),
    );

  const result: SyncSettings = {};
  const appearance = normalizeAppearance(settings.appearance);
  if (appearance) result.appearance = appearance;
  if (Array.isArray(settings.accountGroups)) {
    const groups = publicAccountGroups({ accounts, accountGroups: settings.accountGroups });
    result.accountGroups = groups.map((group) => ({ ...group, accountIds: mappedIds(group.accountIds) }));
  }
  if (Array.isArray(settings.mailRules)) {
    result.mailRules = mappedEntries(mailRules(settings.mailRules, accounts));
  }
  if (isRecord(settings.externalImagePreferences)) {
    result.externalImagePreferences = mappedRecords(settings.externalImagePreferences, (policy) =>
      normalizeExternalImagePreferences(policy),
    );
  }
  if (isRecord(settings.folderAppearances)) {
    result.folderAppearances = mappedRecords(settings.folderAppearances, (marks) =>
      cleanFolderAppearances(marks),
    );
  }
  if (isRecord(settings.notificationPreferences)) {
    const preferences = notificationPreferences(settings.notificationPreferences, accounts);
    result.notificationPreferences = { ...preferences, accountIds: mappedIds(preferences.accountIds) };
  }
  if (Array.isArray(settings.savedSearches)) {
    result.savedSearches = publicSavedSearches(settings.savedSearches).flatMap((search) => {
      const { accountId } = search.criteria;
      if (accountId === undefined) return [search];
      const target = targets.get(accountId);
      return target ? [{ ...search, criteria: { ...search.criteria, accountId: target } }] : [];
    });
  }
  if (Array.isArray(settings.composePreferences)) {
    const entries = mappedEntries(cleanComposePreferences(settings.composePreferences, configured));
    if (entries.length > 0 || settings.composePreferences.length === 0) {
      result.composePreferences = inOrderOfAccounts(entries);
    }
  }
  if (isRecord(settings.mailSignatures)) {
    const signatures = normalizeSignatureSettings(settings.mailSignatures);
    const entries = Object.entries(signatures.accounts).flatMap(([id, entry]) => {
      const target = targets.get(id);
      return target === undefined ? [] : [[target, entry] as const];
    });
    result.mailSignatures = { ...signatures, accounts: Object.fromEntries(entries) };
  }
  if (Array.isArray(settings.railFavoriteAccounts)) {
    result.railFavoriteAccounts = mappedIds(settings.railFavoriteAccounts);
  }
  return result;
}

/** An order that doesn't depend on who was written to last. */
export function inOrderOfAccounts<Entry extends { accountId: string }>(entries: readonly Entry[]): Entry[] {
  return entries.toSorted((one, other) => (one.accountId < other.accountId ? -1 : 1));
}

function cleanComposePreferences(
  stored: readonly unknown[],
  configured: ReadonlySet<unknown> | undefined,
): PortableComposePreferences[] {
  const entries = new Map<string, PortableComposePreferences>();
  for (const entry of stored) {
    if (!isRecord(entry) || typeof entry.accountId !== 'string') continue;
    const { accountId } = entry;
    try {
      const preferences = validatePreferences(entry);
      const isSet = preferences.signature !== '' || preferences.templates.length > 0;
      if (!configured || configured.has(accountId) || isSet) {
        entries.set(accountId, { accountId, ...preferences });
      }
    } catch {
      // One damaged entry must not keep the others from travelling.
    }
  }
  return [...entries.values()];
}
