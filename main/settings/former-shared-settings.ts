import type { MailAccount } from '../../shared/accounts/account.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import {
  accountFolderAppearances,
  cleanFolderAppearances,
  writeFolderAppearances,
} from './folder-appearances.ts';
import { accountImagePolicy, writeExternalImagePreferences } from './image-policies.ts';

/** A mailbox that this computer signs in to again keeps what was set for it on all devices. */
export function keepSharedSettings(profile: ProfileDocument, before: MailAccount, after: MailAccount): void {
  if (!before.cloudConnection || after.cloudConnection) return;
  const accounts = profile.accounts.map((account) => (account.id === after.id ? before : account));
  const former = { ...profile, accounts };
  const marks = accountFolderAppearances(former, before.id);
  writeFolderAppearances(profile, after.id, cleanFolderAppearances(marks));
  const policy = accountImagePolicy(former, before.id);
  if (policy) writeExternalImagePreferences(profile, after, policy);
}
