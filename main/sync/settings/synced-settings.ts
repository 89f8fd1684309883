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

/** The settings in the server copy, with its names and in its order. */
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

/** The settings in the document shared with the browser, with its names. */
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

/** The settings of a server copy. Accounts are named by the hash of their address. */
export type SyncSettings = {
  [Name in keyof typeof settingsInCopy]?: ValueOf<(typeof settingsInCopy)[Name]>;
};

type AllShared = { [Name in keyof typeof settingsInDocument]: ValueOf<(typeof settingsInDocument)[Name]> };

/** The settings of the shared document. Mailboxes are named by connection id. */
export type WorkspaceProjection = Pick<AllShared, 'appearance'> & Partial<AllShared>;
