import { DEFAULT_APPEARANCE } from '../../shared/appearance/appearance.ts';
import type { JsonRecord } from '../../shared/records.ts';
import { membersOf, type ProfileDocument } from '../profile/profile-document.ts';

/** Where earlier versions kept the settings of connected mailboxes, by the id of the connection, and where they are now. */
const MOVED = {
  sharedFolderAppearances: 'folderAppearances',
  sharedExternalImagePreferences: 'externalImagePreferences',
  sharedMailboxAppearance: 'mailboxAppearance',
  sharedSenderDisplayNames: 'senderDisplayNames',
};
type Shared = { entries?: JsonRecord; migrated?: string[] };

/** Returns a stored profile, and the parked profiles in it, with the settings of all mailboxes by account id. */
export function withSettingsByAccount(stored: ProfileDocument): ProfileDocument {
  const { accounts = [], savedSyncProfiles } = stored;
  const { sharedPortableAppearance, ...profile } = membersOf(stored);
  for (const [former, name] of Object.entries(MOVED)) {
    if (!profile[former]) continue;
    const { entries = {}, migrated = [] } = profile[former] as Shared;
    const settings = { ...(profile[name] as JsonRecord | undefined) };
    for (const { id, cloudConnection } of accounts) {
      const connection = cloudConnection?.id ?? '';
      if (migrated.includes(connection)) delete settings[id];
      if (Object.hasOwn(entries, connection)) settings[id] = entries[connection];
    }
    profile[name] = settings;
    delete profile[former];
  }
  const { migrated, preferences } = (sharedPortableAppearance ?? {}) as Shared & { preferences?: object };
  if (migrated) profile.appearance = { ...DEFAULT_APPEARANCE, ...stored.appearance, ...preferences };
  if (savedSyncProfiles) {
    const parked = Object.entries(savedSyncProfiles).map(([owner, saved]) => [
      owner,
      withSettingsByAccount(saved),
    ]);
    profile.savedSyncProfiles = Object.fromEntries(parked);
  }
  return profile as object as ProfileDocument;
}
