import { membersOf, type ProfileDocument } from '../../profile/profile-document.ts';
import { restoreSyncState } from './sync-session.ts';

declare module '../../profile/profile-document.ts' {
  interface ProfileDocument {
    syncProfileOrigin?: string;
    syncProfileOwner?: string;
    /** Addresses that have signed in here with a derived credential. */
    syncKnownAddresses?: string[];
    savedSyncProfiles?: Record<string, ProfileDocument>;
  }
}

/** Members that stay when another user signs in; all others are parked with their owner. */
const STAYS = ['sync', 'savedSyncProfiles', 'syncProfileOwner', 'syncKnownAddresses'];

/** Parks the profile of the previous user and restores that of the next. The caller replaces `sync` right after. */
export function activateSyncProfile(
  profile: ProfileDocument,
  next: { email: string; userId?: string | undefined },
): void {
  const owner = profile.syncProfileOwner ?? profile.sync?.userId;
  const address = profile.sync?.email?.toLowerCase();
  const nextAddress = next.email.toLowerCase();
  const sameUser = address === nextAddress && (!owner || !next.userId || owner === next.userId);
  if (!address || sameUser) {
    if (next.userId) profile.syncProfileOwner = next.userId;
    return;
  }

  // A map, because the service chooses the user ids, for example "__proto__".
  const parked = new Map(Object.entries(profile.savedSyncProfiles ?? {}));
  const moving = Object.entries(profile).filter(([key]) => !STAYS.includes(key));
  parked.set(owner ? `user:${owner}` : address, Object.fromEntries(moving) as ProfileDocument);

  let key = next.userId ? `user:${next.userId}` : nextAddress;
  // Older services had no user ids, so the profile may be parked under its address.
  if (address !== nextAddress && !parked.has(key)) key = nextAddress;
  const restored = parked.get(key);
  parked.delete(key);

  for (const [name] of moving) delete membersOf(profile)[name];
  Object.assign(profile, restored ?? { accounts: [], drafts: [] });
  profile.savedSyncProfiles = Object.fromEntries(parked);
  if (next.userId) profile.syncProfileOwner = next.userId;
  else delete profile.syncProfileOwner;
}

/** Records that the address has a derived credential, so that its password is never sent again. */
export function noteDerivedCredential(profile: ProfileDocument, email: string): void {
  const address = email.toLowerCase();
  profile.syncKnownAddresses = [...new Set([...(profile.syncKnownAddresses ?? []), address])];
}

/** Returns whether the address has signed in here with a derived credential. */
export const hasDerivedCredential = ({ syncKnownAddresses = [] }: ProfileDocument, email: string): boolean =>
  syncKnownAddresses.includes(email.toLowerCase());

/** Returns a stored profile for use with this service. Of a session at another service only the address stays. */
export function restoreSyncProfile(stored: ProfileDocument, syncOrigin: string): ProfileDocument {
  const origin = stored.syncProfileOrigin ?? stored.sync?.serverUrl;
  return {
    ...stored,
    drafts: stored.drafts ?? [],
    ...(typeof origin === 'string' && { syncProfileOrigin: origin }),
    sync: restoreSyncState(stored.sync, syncOrigin),
  };
}
