import { isLowerCaseUuid } from '../../shared/text.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';

/** The sync user whose mailboxes this profile holds, also after signing out. */
export function settingsOwner(profile: ProfileDocument): string | undefined {
  return profile.sync?.userId || profile.syncProfileOwner || undefined;
}

/** The mailboxes with shared settings: account id to connection id. */
export function accountRefs(profile: ProfileDocument, includeDisconnected = false): Map<string, string> {
  const userId = profile.sync?.userId;
  const linked = profile.accounts.filter(
    ({ cloudConnection }) =>
      cloudConnection &&
      cloudConnection.ownerId === userId &&
      isLowerCaseUuid(cloudConnection.id) &&
      (includeDisconnected || cloudConnection.status !== 'disconnected'),
  );
  // Two accounts for the same mailbox are left out, because they would overwrite each other's settings.
  const copies = Map.groupBy(linked, (account) => account.cloudConnection?.id);
  return new Map(
    [...copies].flatMap(([id, accounts]) => {
      const [account, ...others] = accounts;
      return id && account && others.length === 0 ? [[account.id, id] as const] : [];
    }),
  );
}
