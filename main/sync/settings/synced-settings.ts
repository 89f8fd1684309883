import { accountGroups } from './account-groups.ts';
import { appearance } from './appearance.ts';
import { notificationPreferences, railFavoriteAccounts } from './chosen-accounts.ts';
import { composePreferences, sharedComposePreferences } from './compose-preferences.ts';
import { mailRules } from './mail-rules.ts';
import { mailSignatures } from './mail-signatures.ts';
import {
  externalImagePreferences,
  folderAppearances,
  mailboxAppearance,
  senderDisplayNames,
} from './mailbox-records.ts';
import { savedSearches } from './saved-searches.ts';

/** The settings that travel with the accounts, in the server copy, under the names and in the order of its sections. */
export const settingsInCopy = {
  appearance,
  accountGroups,
  mailRules,
  externalImagePreferences,
  folderAppearances,
  notificationPreferences,
  savedSearches,
  composePreferences,
  mailSignatures,
  railFavoriteAccounts,
};

/** The settings in the document that the browser shares, under its names. The look of the program needs no mailbox. */
export const settingsInDocument = {
  appearance,
  mailboxAppearance,
  senderDisplayNames,
  folderAppearances,
  externalImagePreferences,
  accountGroups,
  railFavoriteAccounts,
  savedSearches,
  composePreferences: sharedComposePreferences,
  signatures: mailSignatures,
};

type ValueOf<Setting> = Setting extends { empty: infer Value } ? Value : never;

/** The settings of a server copy. They name an account by the hash of its address, never by its id. */
export type SyncSettings = {
  [Name in keyof typeof settingsInCopy]?: ValueOf<(typeof settingsInCopy)[Name]>;
};

type AllShared = { [Name in keyof typeof settingsInDocument]: ValueOf<(typeof settingsInDocument)[Name]> };

/** One version of what the devices share. It names a mailbox by its connection id, which all devices know. */
export type WorkspaceProjection = Pick<AllShared, 'appearance'> & Partial<AllShared>;
