import type { MailAccount } from '../../shared/accounts/account.ts';
import {
  type ExternalImagePreferences,
  externalImagePreferencesForAccounts,
  normalizeExternalImagePreferences,
} from '../../shared/mail/external-images.ts';
import { UserError } from '../../shared/user-error.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import type { SharedEntries } from './mailbox-scope.ts';
import { folderAppearanceScope, readSharedEntries, withSharedEntry } from './mailbox-scope.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    externalImagePreferences?: Record<string, ExternalImagePreferences>;
    sharedExternalImagePreferences?: SharedEntries<ExternalImagePreferences>;
  }
}

/** The stored image policy of an account. If undefined, all external images are blocked. */
export function accountImagePolicy(
  profile: ProfileDocument,
  accountId: string,
): ExternalImagePreferences | undefined {
  const scope = folderAppearanceScope(profile, accountId);
  if (scope) {
    const shared = readSharedEntries(profile.sharedExternalImagePreferences, scope.ownerId);
    if (Object.hasOwn(shared.entries, scope.id) || shared.migrated.includes(scope.id)) {
      return shared.entries[scope.id];
    }
  } else if (profile.accounts.find(({ id }) => id === accountId)?.cloudConnection) {
    return undefined;
  }
  return profile.externalImagePreferences?.[accountId];
}

/** The image policies of all accounts that have one. */
export function effectiveExternalImagePreferences(
  profile: ProfileDocument,
): Record<string, ExternalImagePreferences> {
  return Object.fromEntries(
    profile.accounts.flatMap(({ id }) => {
      const policy = accountImagePolicy(profile, id);
      return policy ? [[id, normalizeExternalImagePreferences(policy)]] : [];
    }),
  );
}

export function writeExternalImagePreferences(
  profile: ProfileDocument,
  account: MailAccount,
  policy: ExternalImagePreferences,
): void {
  if (!account.cloudConnection) {
    const others = externalImagePreferencesForAccounts(profile);
    profile.externalImagePreferences = { ...others, [account.id]: policy };
    return;
  }
  const scope = folderAppearanceScope(profile, account.id);
  if (!scope) throw new UserError('Войдите в Velmora Sync, чтобы сохранить настройки этого ящика.');
  profile.sharedExternalImagePreferences = withSharedEntry(
    profile.sharedExternalImagePreferences,
    scope,
    policy,
  );
}
