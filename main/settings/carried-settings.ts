import type { MailAccount } from '../../shared/accounts/account.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import {
  accountFolderAppearances,
  cleanFolderAppearances,
  writeFolderAppearances,
} from './folder-appearances.ts';
import { accountImagePolicy, writeExternalImagePreferences } from './image-policies.ts';
import { folderAppearanceScope, readSharedEntries } from './mailbox-scope.ts';

/** Keeps the latest settings of a mailbox when it stops or resumes sharing them with other devices. */
export function carrySettings(profile: ProfileDocument, before: MailAccount, after: MailAccount): void {
  if (Boolean(before.cloudConnection) === Boolean(after.cloudConnection)) return;
  const accounts = profile.accounts.map((account) => (account.id === after.id ? before : account));
  const former = { ...profile, accounts };
  const scope = folderAppearanceScope(profile, after.id);
  if (after.cloudConnection && !scope) return;
  // When a mailbox is shared for the first time, its settings are merged with those of the other devices instead.
  const isSharedAgain = (stored: Parameters<typeof readSharedEntries>[0]) =>
    !scope || readSharedEntries(stored, scope.ownerId).migrated.includes(scope.id);

  if (isSharedAgain(profile.sharedFolderAppearances)) {
    const shown = accountFolderAppearances(profile, after.id) ?? {};
    const marks = cleanFolderAppearances(accountFolderAppearances(former, before.id));
    writeFolderAppearances(profile, after.id, marks, Object.keys(shown));
  }
  const policy = accountImagePolicy(former, before.id);
  if (policy && isSharedAgain(profile.sharedExternalImagePreferences)) {
    writeExternalImagePreferences(profile, after, policy);
  }
}
