import { type Badge, normalizeBadge } from '../../shared/accounts/badge.ts';
import type { FolderAppearances } from '../../shared/mail/folder.ts';
import { validPath } from '../../shared/mail/folder.ts';
import { isRecord, unlessRefused } from '../../shared/records.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    folderAppearances?: FolderAppearances;
  }
}

/** By folder path. */
type Appearances = Record<string, Badge>;

/** Replaces all folder badges of an account. */
export function writeFolderAppearances(
  profile: ProfileDocument,
  accountId: string,
  appearances: Appearances,
): void {
  const { [accountId]: _replaced, ...others } = profile.folderAppearances ?? {};
  const hasMarks = Object.keys(appearances).length > 0;
  profile.folderAppearances = hasMarks ? { ...others, [accountId]: appearances } : others;
}

/** Returns the valid badges. An empty one is what sync leaves of a removed badge. */
export function cleanFolderAppearances(value: unknown): Appearances {
  if (!isRecord(value)) return {};
  return Object.fromEntries(
    Object.entries(value).flatMap(([path, appearance]) => {
      const mark = readMark(path, appearance);
      return mark?.emoji || mark?.color ? [[path, mark]] : [];
    }),
  );
}

function readMark(path: string, appearance: unknown): Badge | undefined {
  return unlessRefused(() => {
    validPath(path);
    return isRecord(appearance) ? normalizeBadge(appearance) : undefined;
  });
}
