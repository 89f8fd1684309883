import { sameJson } from '../../kit/input/json-document.ts';
import { membersOf, type ProfileDocument } from '../../profile/profile-document.ts';
import { accountFolderAppearances, writeFolderAppearances } from '../../settings/folder-appearances.ts';
import { accountImagePolicy } from '../../settings/image-policies.ts';
import { accountRefs, folderAppearanceScope, readSharedEntries } from '../../settings/mailbox-scope.ts';
import type { Differences } from '../settings/compare.ts';
import type { Meeting } from '../settings/meeting.ts';
import { settingsOf, storeSettings } from '../settings/profile-settings.ts';
import { namesIn } from '../settings/stored-settings.ts';

/** The profile members that hold shared settings. */
const SHARED_KEYS = [
  'accounts',
  'accountGroups',
  'railFavoriteAccounts',
  'savedSearches',
  'composePreferences',
  'mailSignatures',
  'sharedMailboxAppearance',
  'folderAppearances',
  'sharedFolderAppearances',
  'externalImagePreferences',
  'sharedExternalImagePreferences',
  'appearance',
  'sharedPortableAppearance',
  'sharedSenderDisplayNames',
];
export const isSharedAlike = (one: ProfileDocument, other: ProfileDocument) =>
  SHARED_KEYS.every((key) => sameJson(membersOf(one)[key], membersOf(other)[key]));

/** Stores what the document has changed, and where the settings of connected mailboxes are from now on. */
export function storeShared(
  profile: ProfileDocument,
  meeting: Pick<Meeting, 'after'>,
  found: Pick<Differences, 'pull'>,
): void {
  const refs = accountRefs(profile);
  const before = settingsOf(profile);
  storeSettings(
    profile,
    before,
    meeting.after(
      before,
      namesIn(profile, ({ id }) => refs.has(id)),
      found,
    ),
  );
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
