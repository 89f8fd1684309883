import { normalizeSenderDisplayName } from '../../shared/compose/sender-display-name.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { accountRefs } from './mailbox-scope.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    /** By account id, for connected mailboxes. */
    senderDisplayNames?: Record<string, string>;
  }
}

/** The sender name of a shared mailbox; undefined if it has none, empty if it was removed. */
export function accountSenderDisplayName(profile: ProfileDocument, accountId: string): string | undefined {
  const { sync } = profile;
  if (!sync?.token || sync.credentialVersion !== 2 || !sync.vaultKey || sync.dataKeyLocked) return undefined;
  const account = profile.accounts.find(({ id }) => id === accountId);
  if (!account || !accountRefs(profile).has(accountId)) return undefined;

  const shared = profile.senderDisplayNames?.[accountId];
  if (shared !== undefined) return normalizeSenderDisplayName(shared) ?? undefined;
  const name = normalizeSenderDisplayName(account.displayName);
  // A display name taken from the address was not chosen by the user.
  return name && name !== account.email.slice(0, account.email.indexOf('@')) ? name : undefined;
}

export function senderNamesForAccounts(profile: ProfileDocument): Record<string, string> {
  return Object.fromEntries(
    profile.accounts.flatMap(({ id }) => {
      const name = accountSenderDisplayName(profile, id);
      return name === undefined ? [] : [[id, name]];
    }),
  );
}
