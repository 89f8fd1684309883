import { normalizeSenderDisplayName } from '../../shared/compose/sender-display-name.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import type { SharedEntries } from './mailbox-scope.ts';
import { accountRefs, readSharedEntries } from './mailbox-scope.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    sharedSenderDisplayNames?: SharedEntries<string>;
  }
}

/** The name that a shared mailbox sends under; undefined when it has none, empty when it was cleared. */
export function accountSenderDisplayName(profile: ProfileDocument, accountId: string): string | undefined {
  const { sync } = profile;
  if (!sync?.token || sync.credentialVersion !== 2 || !sync.vaultKey || sync.dataKeyLocked) return undefined;
  const connectionId = accountRefs(profile).get(accountId);
  const account = profile.accounts.find(({ id }) => id === accountId);
  if (!connectionId || !account) return undefined;

  const shared = readSharedEntries(profile.sharedSenderDisplayNames, sync.userId);
  if (Object.hasOwn(shared.entries, connectionId) || shared.migrated.includes(connectionId)) {
    return normalizeSenderDisplayName(shared.entries[connectionId]) ?? undefined;
  }
  const name = normalizeSenderDisplayName(account.displayName);
  // A display name that was made from the address is not a name the user chose.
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
