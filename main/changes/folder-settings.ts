import { randomUUID } from 'node:crypto';
import type { MailAccount } from '../../shared/accounts/account.ts';
import { isBelow, rebasePath } from '../../shared/mail/folder.ts';
import { isRecord } from '../../shared/records.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { writeFolderAppearances } from '../settings/folder-appearances.ts';
import type { FolderChangePlan, MutationResult } from './mail-mutation.ts';
import { followRenamedFolders } from './reminder-places.ts';

type FolderMove = { previousPath: string; path: string } & Pick<FolderChangePlan, 'delimiter'>;

/** Updates rules, searches, reminders, emoji and colours after the server has changed a folder. */
export function applyFolderToSettings(
  profile: ProfileDocument,
  account: MailAccount,
  plan: FolderChangePlan,
  result: MutationResult,
): void {
  if (plan.path === undefined) {
    if (plan.previousPath !== undefined) removeAppearance(profile, account.id, plan.previousPath);
    return;
  }
  const { path: planned, previousPath, delimiter } = plan;
  const path = result.path ?? planned;
  const newPaths = new Map(result.renamedPaths ?? plan.renamedPaths);
  moveRuleDestinations(
    profile,
    account.id,
    (folder) => newPaths.get(folder) ?? rebasePath(folder, planned, path, delimiter),
  );
  followRenamedFolders(profile, account.id, newPaths);
  for (const search of profile.savedSearches ?? []) {
    const { criteria } = isRecord(search) ? search : {};
    if (criteria?.accountId !== account.id || criteria.exactFolder !== true) continue;
    criteria.folder = newPaths.get(criteria.folder) ?? criteria.folder;
  }
  // The user may have set the emoji and colour under the planned path before the server created the folder.
  moveFolderAppearances(profile, account.id, { previousPath: planned, path, delimiter });
  if (previousPath !== undefined)
    moveFolderAppearances(profile, account.id, { previousPath, path, delimiter });
}

function moveRuleDestinations(
  profile: ProfileDocument,
  accountId: string,
  newPath: (folder: string) => string,
): void {
  let changed = false;
  for (const rule of profile.mailRules ?? []) {
    if (!isRecord(rule) || rule.accountId !== accountId || rule.action !== 'move' || !rule.destination) {
      continue;
    }
    const destination = newPath(rule.destination);
    changed ||= destination !== rule.destination;
    rule.destination = destination;
  }
  if (changed) profile.mailRuleRevisions = { ...profile.mailRuleRevisions, [accountId]: randomUUID() };
}

function removeAppearance(profile: ProfileDocument, accountId: string, path: string): void {
  const { [path]: removed, ...others } = profile.folderAppearances?.[accountId] ?? {};
  if (removed) writeFolderAppearances(profile, accountId, others);
}

/** Moves the emoji and colours of a folder and its subfolders to the new path. */
export function moveFolderAppearances(profile: ProfileDocument, accountId: string, move: FolderMove): void {
  const { previousPath, path, delimiter } = move;
  const appearances = profile.folderAppearances?.[accountId];
  if (previousPath === path || !appearances) return;

  // A map, because a folder may have the name of a built-in object property.
  const moved = new Map(Object.entries(appearances));
  for (const [oldPath, mark] of [...moved]) {
    if (oldPath !== previousPath && !isBelow(oldPath, previousPath, delimiter)) continue;
    const newPath = rebasePath(oldPath, previousPath, path, delimiter);
    moved.delete(oldPath);
    // If another device has already set an emoji or colour under the new path, that one is newer.
    moved.set(newPath, { ...mark, ...moved.get(newPath) });
  }
  writeFolderAppearances(profile, accountId, Object.fromEntries(moved));
}
