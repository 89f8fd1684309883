import { membersOf, type ProfileDocument } from '../profile/profile-document.ts';
import { restoreSyncState } from './sync-session.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    /** The sync service and the sync user that this profile belongs to. */
    syncProfileOrigin?: string;
    syncProfileOwner?: string;
    /** The addresses that have signed in here without telling the service their password. */
    syncKnownAddresses?: string[];
    /** Whole profiles of the other sync users of this computer. */
    savedSyncProfiles?: Record<string, ProfileDocument>;
  }
}

/** These stay when the profile is handed to another user; every other key moves with its owner. */
const STAYS = ['sync', 'savedSyncProfiles', 'syncProfileOwner', 'syncKnownAddresses'];

/**
 * Gives the profile to the user who signs in: the profile of the one before is parked, and a profile that the
 * newcomer parked earlier comes back. The caller replaces `sync` right after.
 */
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

  // A map, because the service names the user: "__proto__" would be no key of a plain object.
  const parked = new Map(Object.entries(profile.savedSyncProfiles ?? {}));
  const moving = Object.entries(profile).filter(([key]) => !STAYS.includes(key));
  parked.set(owner ? `user:${owner}` : address, Object.fromEntries(moving) as ProfileDocument);

  let key = next.userId ? `user:${next.userId}` : nextAddress;
  // A profile may have been parked before the service told user ids.
  if (address !== nextAddress && !parked.has(key)) key = nextAddress;
  const restored = parked.get(key);
  parked.delete(key);

  for (const [name] of moving) delete membersOf(profile)[name];
  Object.assign(profile, restored ?? { accounts: [], drafts: [] });
  profile.savedSyncProfiles = Object.fromEntries(parked);
  if (next.userId) profile.syncProfileOwner = next.userId;
  else delete profile.syncProfileOwner;
}

/** From now on the service need not be told the password of this address, whatever it asks for. */
export function noteDerivedCredential(profile: ProfileDocument, email: string): void {
  const address = email.toLowerCase();
  profile.syncKnownAddresses = [...new Set([...(profile.syncKnownAddresses ?? []), address])];
}

/** Whether somebody has signed in here with a credential that says nothing of the password. */
export function hasDerivedCredential(profile: ProfileDocument, email: string): boolean {
  const { sync, workspaceSync, syncBaselines, syncRecoveryKey, syncKnownAddresses = [] } = profile;
  const address = email.toLowerCase();
  // Earlier versions noted no addresses, but left these only after a sign-in with such a credential.
  const isLeft = Boolean(workspaceSync ?? syncBaselines ?? syncRecoveryKey);
  const isOfLastUser = sync?.email?.toLowerCase() === address;
  return syncKnownAddresses.includes(address) || (isOfLastUser && (isLeft || sync?.credentialVersion === 2));
}

/** A stored profile as it may be used here: a session of another sync service leaves only its address. */
export function restoreSyncProfile(stored: ProfileDocument, syncOrigin: string): ProfileDocument {
  const origin = stored.syncProfileOrigin ?? stored.sync?.serverUrl;
  const isForeign = Boolean(origin) && origin !== syncOrigin;
  const session = isForeign ? { email: stored.sync?.email, serverUrl: origin } : stored.sync;
  return {
    ...stored,
    drafts: stored.drafts ?? [],
    ...(typeof origin === 'string' && { syncProfileOrigin: origin }),
    sync: restoreSyncState(session, syncOrigin),
  };
}
