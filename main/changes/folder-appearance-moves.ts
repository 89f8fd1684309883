import { isBelow, rebasePath } from '../../shared/mail/folder.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { accountFolderAppearances, writeFolderAppearances } from '../settings/folder-appearances.ts';
import { folderAppearanceScope } from '../settings/mailbox-scope.ts';
import type { FolderChangePlan } from './mail-mutation.ts';

type FolderMove = { previousPath: string; path: string } & Pick<FolderChangePlan, 'delimiter'> &
  Partial<Pick<FolderChangePlan, 'renamedPaths'>>;

/** Lets the marks of a folder and of all below it follow to the folder's new path. */
export function moveFolderAppearances(profile: ProfileDocument, accountId: string, move: FolderMove): void {
  const { previousPath, path, delimiter, renamedPaths = [] } = move;
  const appearances = accountFolderAppearances(profile, accountId);
  const isShared = folderAppearanceScope(profile, accountId) !== undefined;
  if (previousPath === path || (!appearances && !isShared)) return;

  const resets = [previousPath, ...renamedPaths.map(([oldPath]) => oldPath)];
  // A folder may be called like a hidden member of every object.
  const moved = new Map(Object.entries(appearances ?? {}));
  for (const [oldPath, mark] of [...moved]) {
    if (oldPath !== previousPath && !isBelow(oldPath, previousPath, delimiter)) continue;
    const newPath = rebasePath(oldPath, previousPath, path, delimiter);
    moved.delete(oldPath);
    resets.push(oldPath);
    // Another device may have marked the folder under its new path already: that mark is the newer one.
    moved.set(newPath, isShared ? { ...mark, ...moved.get(newPath) } : mark);
  }
  writeFolderAppearances(profile, accountId, Object.fromEntries(moved), resets);
}
