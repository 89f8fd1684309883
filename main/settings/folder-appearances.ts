import { type Badge, normalizeBadge } from '../../shared/accounts/badge.ts';
import type { FolderAppearances } from '../../shared/mail/folder.ts';
import { validPath } from '../../shared/mail/folder.ts';
import { isRecord, unlessRefused } from '../../shared/records.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import type { SharedEntries } from './mailbox-scope.ts';
import { folderAppearanceScope, readSharedEntries, withSharedEntry } from './mailbox-scope.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    folderAppearances?: FolderAppearances;
    sharedFolderAppearances?: SharedEntries<Record<string, Badge>>;
  }
}

/** By folder path. An empty badge tells other devices that the folder's badge was removed. */
type Appearances = Record<string, Badge>;

/** The stored folder badges of an account; undefined if it has none. */
export function accountFolderAppearances(
  profile: ProfileDocument,
  accountId: string,
): Appearances | undefined {
  const scope = folderAppearanceScope(profile, accountId);
  if (scope) {
    const shared = readSharedEntries(profile.sharedFolderAppearances, scope.ownerId);
    const entry = shared.entries[scope.id];
    if (isRecord(entry)) return Object.keys(entry).length > 0 ? entry : undefined;
    if (shared.migrated.includes(scope.id)) return undefined;
  }
  return profile.folderAppearances?.[accountId];
}

/** Replaces all folder badges of an account. `resets` lists the folders whose badges were removed. */
export function writeFolderAppearances(
  profile: ProfileDocument,
  accountId: string,
  appearances: Appearances,
  resets: readonly string[] = [],
): void {
  const scope = folderAppearanceScope(profile, accountId);
  if (scope) {
    const entry = { ...Object.fromEntries(resets.map((path) => [path, {}])), ...appearances };
    profile.sharedFolderAppearances = withSharedEntry(profile.sharedFolderAppearances, scope, entry);
    return;
  }
  const { [accountId]: _replaced, ...others } = profile.folderAppearances ?? {};
  const hasMarks = Object.keys(appearances).length > 0;
  profile.folderAppearances = hasMarks ? { ...others, [accountId]: appearances } : others;
}

export function cleanFolderAppearances(value: unknown, keepResets = false): Appearances {
  if (!isRecord(value)) return {};
  return Object.fromEntries(
    Object.entries(value).flatMap(([path, appearance]) => {
      const mark = readMark(path, appearance);
      const isReset = keepResets && isRecord(appearance) && Object.keys(appearance).length === 0;
      return mark && (mark.emoji || mark.color || isReset) ? [[path, mark]] : [];
    }),
  );
}

function readMark(path: string, appearance: unknown): Badge | undefined {
  return unlessRefused(() => {
    validPath(path);
    return isRecord(appearance) ? normalizeBadge(appearance) : undefined;
  });
}
