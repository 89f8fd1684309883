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
  const moved = { ...appearances };
  for (const [oldPath, mark] of Object.entries(appearances ?? {})) {
    if (oldPath !== previousPath && !isBelow(oldPath, previousPath, delimiter)) continue;
    const newPath = rebasePath(oldPath, previousPath, path, delimiter);
    delete moved[oldPath];
    resets.push(oldPath);
    // Another device may have marked the folder under its new path already: that mark is the newer one.
    moved[newPath] = isShared ? { ...mark, ...moved[newPath] } : mark;
  }
  writeFolderAppearances(profile, accountId, moved, resets);
}
