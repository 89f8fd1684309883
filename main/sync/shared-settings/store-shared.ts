import { sameJson } from '../../kit/input/json-document.ts';
import { membersOf, type ProfileDocument } from '../../profile/profile-document.ts';
import { accountFolderAppearances } from '../../settings/folder-appearances.ts';
import { accountImagePolicy } from '../../settings/image-policies.ts';
import { accountRefs, folderAppearanceScope, readSharedEntries } from '../../settings/mailbox-scope.ts';
import type { Meeting } from '../settings/meeting.ts';
import { settingsOf, storeSettings } from '../settings/stored-settings.ts';
import { ALL_SETTINGS } from '../settings/synced-settings.ts';
import type { Change } from '../settings/values.ts';

/** The profile members that hold shared settings. */
const SHARED_MEMBERS = [
  'accounts',
  ...ALL_SETTINGS.flatMap(({ kept, only }) => (only === 'copy' ? [] : kept.members)),
];
export const isSharedAlike = (one: ProfileDocument, other: ProfileDocument) =>
  SHARED_MEMBERS.every((name) => sameJson(membersOf(one)[name], membersOf(other)[name]));

/** Before they are shared, these settings are stored by account id. Afterwards only the shared entries count. */
const MIGRATING = [
  ['sharedFolderAppearances', accountFolderAppearances],
  ['sharedExternalImagePreferences', accountImagePolicy],
] as const;

/** Stores what the document has changed, and where the settings of connected mailboxes are from now on. */
export function storeShared(
  profile: ProfileDocument,
  { after }: Pick<Meeting, 'after'>,
  pull: readonly Change[],
): void {
  const refs = accountRefs(profile);
  const before = settingsOf(profile);
  storeSettings(profile, before, after(before, pull));
  for (const accountId of refs.keys()) {
    const scope = folderAppearanceScope(profile, accountId);
    if (!scope) continue;
    for (const [member, read] of MIGRATING) {
      const shared = readSharedEntries<object>(profile[member], scope.ownerId);
      if (shared.migrated.includes(scope.id)) continue;
      const entry = read(profile, accountId);
      const entries = { ...shared.entries, ...(entry && { [scope.id]: entry }) };
      const migrated = [...shared.migrated, scope.id];
      membersOf(profile)[member] = { ...shared, entries, migrated };
    }
  }
}
