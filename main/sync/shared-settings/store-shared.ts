import { sameJson } from '../../kit/input/json-document.ts';
import { membersOf, type ProfileDocument } from '../../profile/profile-document.ts';
import { accountFolderAppearances, writeFolderAppearances } from '../../settings/folder-appearances.ts';
import { accountImagePolicy } from '../../settings/image-policies.ts';
import { accountRefs, folderAppearanceScope, readSharedEntries } from '../../settings/mailbox-scope.ts';
import type { Meeting } from '../settings/meeting.ts';
import { namesIn, settingsOf, storeSettings } from '../settings/stored-settings.ts';
import { ALL_SETTINGS } from '../settings/synced-settings.ts';
import type { Change } from '../settings/values.ts';

/** The profile members that hold shared settings. */
const SHARED_MEMBERS = [
  'accounts',
  ...ALL_SETTINGS.flatMap(({ kept, only }) => (only === 'copy' ? [] : kept.members)),
];
export const isSharedAlike = (one: ProfileDocument, other: ProfileDocument) =>
  SHARED_MEMBERS.every((name) => sameJson(membersOf(one)[name], membersOf(other)[name]));

/** Stores what the document has changed, and where the settings of connected mailboxes are from now on. */
export function storeShared(
  profile: ProfileDocument,
  { after }: Pick<Meeting, 'after'>,
  pull: readonly Change[],
): void {
  const refs = accountRefs(profile);
  const names = namesIn(profile, ({ id }) => refs.has(id));
  const before = settingsOf(profile);
  storeSettings(profile, before, after(before, names, pull));
  // From now on only the shared entries of these mailboxes count.
  for (const accountId of refs.keys()) {
    const scope = folderAppearanceScope(profile, accountId);
    const { sharedFolderAppearances: marks, sharedExternalImagePreferences: policies } = profile;
    if (!scope) continue;
    if (!readSharedEntries(marks, scope.ownerId).migrated.includes(scope.id)) {
      writeFolderAppearances(profile, accountId, accountFolderAppearances(profile, accountId) ?? {});
      const shared = readSharedEntries(profile.sharedFolderAppearances, scope.ownerId);
      profile.sharedFolderAppearances = { ...shared, migrated: [...shared.migrated, scope.id] };
    }
    const shared = readSharedEntries(policies, scope.ownerId);
    if (!shared.migrated.includes(scope.id)) {
      const policy = accountImagePolicy(profile, accountId);
      profile.sharedExternalImagePreferences = {
        ...shared,
        entries: { ...shared.entries, ...(policy && { [scope.id]: policy }) },
        migrated: [...shared.migrated, scope.id],
      };
    }
  }
}
