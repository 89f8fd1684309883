import type { MailFolder } from '../../shared/mail/folder.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';

const NO_FOLDERS: MailFolder[] = [];

/** The folders of the selected account. */
export type FolderList = { accountId: string; folders: MailFolder[]; error?: string };
export type FolderFacts = { folderList: FolderList | undefined; scope: { accountId?: string } };

export function selectedAccountFolders({ folderList, scope }: FolderFacts): MailFolder[] {
  return folderList && folderList.accountId === scope.accountId ? folderList.folders : NO_FOLDERS;
}

/** Only the folders of the selected account are loaded. */
export function foldersOf(message: MessageSummary, state: FolderFacts): MailFolder[] {
  return message.accountId === state.scope.accountId ? selectedAccountFolders(state) : NO_FOLDERS;
}

/**
 * Keeps reloaded folders in the order shown before. Some servers list a renamed folder elsewhere, and it would move
 * away under the pointer.
 */
export function inShownOrder(folders: readonly MailFolder[], shown: readonly MailFolder[]): MailFolder[] {
  const places = new Map(shown.map(({ path }, index) => [path, index]));
  let place = -1;
  const placed = folders.map((folder) => {
    // A new folder stays behind its predecessor on the server.
    place = places.get(folder.path) ?? place;
    return { folder, place };
  });
  return placed.sort((first, second) => first.place - second.place).map(({ folder }) => folder);
}
