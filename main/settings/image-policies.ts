import type { MailAccount } from '../../shared/accounts/account.ts';
import {
  type ExternalImagePreferences,
  externalImagePreferencesForAccounts,
  normalizeExternalImagePreferences,
} from '../../shared/mail/external-images.ts';
import { UserError } from '../../shared/user-error.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { settingsOwner } from './mailbox-scope.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    externalImagePreferences?: Record<string, ExternalImagePreferences>;
  }
}

/** The stored image policy of an account. If undefined, all external images are blocked. */
export function accountImagePolicy(
  profile: ProfileDocument,
  accountId: string,
): ExternalImagePreferences | undefined {
  const account = profile.accounts.find(({ id }) => id === accountId);
  return account && isOfOtherUser(profile, account)
    ? undefined
    : profile.externalImagePreferences?.[accountId];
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
  if (isOfOtherUser(profile, account)) {
    throw new UserError('Войдите в Velmora Sync, чтобы сохранить настройки этого ящика.');
  }
  const others = externalImagePreferencesForAccounts(profile);
  profile.externalImagePreferences = { ...others, [account.id]: policy };
}

const isOfOtherUser = (profile: ProfileDocument, { cloudConnection }: MailAccount) =>
  cloudConnection !== undefined && cloudConnection.ownerId !== settingsOwner(profile);
