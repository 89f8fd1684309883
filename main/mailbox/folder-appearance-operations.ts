/*
 * Saves the emoji and colour that a user gives to a mail folder. The input is validated before the
 * profile is opened for a change; inside that change the stored appearance is read, merged with
 * the wanted one and written back, so the comparison uses the current state. If the page sends
 * what it last showed, a field changed elsewhere in the meantime is either kept or reported as a
 * conflict.
 */
import { type Badge, normalizeBadge } from '../../shared/accounts/badge.ts';
import type { OperationTable } from '../../shared/bridge/operations.ts';
import { FOLDER_APPEARANCE_CHANGED, validPath } from '../../shared/mail/folder.ts';
import { isRecord } from '../../shared/records.ts';
import { UserError } from '../../shared/user-error.ts';
import { findChangedAccount } from '../accounts/stored-account.ts';
import type { MailMutationQueue } from '../changes/mail-mutation-queue.ts';
import { inputText } from '../kit/input/input-text.ts';
import type { ProfileStore } from '../profile/profile-document.ts';
import { cleanFolderAppearances, writeFolderAppearances } from '../settings/folder-appearances.ts';

type Dependencies = Pick<ProfileStore, 'mutate'> & { queue: Pick<MailMutationQueue, 'listingFolder'> };

export function createFolderAppearanceOperations({ mutate, queue }: Dependencies) {
  return {
    async setMailFolderAppearance(input) {
      const accountId = inputText(input.accountId, 'аккаунт', 128);
      const path = validPath(input.path);
      const wanted = normalizeBadge(input);
      if (input.base !== undefined && !isRecord(input.base)) {
        throw new UserError('Некорректное оформление почтовой папки.');
      }
      const base = input.base && normalizeBadge(input.base);
      return mutate((profile) => {
        const account = findChangedAccount(profile, accountId);
        // Stored under the server's current path. When a queued rename is done, the emoji and colour move along.
        const storedPath = queue.listingFolder(profile, account, path) ?? path;
        // Takes the folder's own entry out, so that `others` can be written back alone when the
        // mark is removed.
        const { [storedPath]: mark, ...others } = profile.folderAppearances?.[accountId] ?? {};
        const stored = cleanFolderAppearances({ [storedPath]: mark })[storedPath] ?? {};
        const appearance = changedAppearance(stored, wanted, base);
        const { emoji, color } = appearance;
        // Nothing is written if both fields stay as they are.
        if (emoji === stored.emoji && color === stored.color) return appearance;
        const hasMark = emoji !== undefined || color !== undefined;
        // A folder without emoji and colour loses its entry instead of keeping an empty one.
        const appearances = hasMark ? { ...others, [storedPath]: appearance } : others;
        writeFolderAppearances(profile, accountId, appearances);
        return appearance;
      });
    },
  } satisfies Partial<OperationTable>;
}

/** `base` is what the page last showed. With it, only fields that differ from it were changed by the user. */
function changedAppearance(stored: Badge, wanted: Badge, base: Badge | undefined): Badge {
  const appearance: Badge = {};
  for (const field of ['emoji', 'color'] as const) {
    const isChanged = !base || wanted[field] !== base[field];
    // Say the page showed a red A and the user picks B. If the stored colour is now blue, the
    // result is a blue B, because the colour wasn't touched. If the stored emoji is now C, the
    // same field was changed twice and the save is refused.
    if (base && isChanged && stored[field] !== base[field]) {
      throw new UserError(FOLDER_APPEARANCE_CHANGED);
    }
    const value = isChanged ? wanted[field] : stored[field];
    // A field cleared by the user is undefined and is left out of the result.
    if (value !== undefined) appearance[field] = value;
  }
  return appearance;
}
