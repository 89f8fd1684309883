import type { MailFolder } from '../../shared/mail/folder.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';
import type { WorkspaceState } from '../workspace/workspace-state.ts';

const NO_FOLDERS: MailFolder[] = [];

type FolderFacts = Pick<WorkspaceState, 'folderList' | 'scope'>;

/** The folders of the selected account, once they are loaded. */
export function selectedAccountFolders({ folderList, scope }: FolderFacts): MailFolder[] {
  return folderList && folderList.accountId === scope.accountId ? folderList.folders : NO_FOLDERS;
}

/** The folders of a message's account, as far as they are known: only the selected account's are. */
export function foldersOf(message: MessageSummary, state: FolderFacts): MailFolder[] {
  return message.accountId === state.scope.accountId ? selectedAccountFolders(state) : NO_FOLDERS;
}

/**
 * Folders that were read again, in the order in which they are shown. Some servers list a renamed folder in another
 * place, and it would jump away just when the pointer gets there.
 */
export function inShownOrder(folders: readonly MailFolder[], shown: readonly MailFolder[]): MailFolder[] {
  const places = new Map(shown.map(({ path }, index) => [path, index]));
  let place = -1;
  const placed = folders.map((folder) => {
    // A new folder follows the one that it follows on the server.
    place = places.get(folder.path) ?? place;
    return { folder, place };
  });
  return placed.sort((first, second) => first.place - second.place).map(({ folder }) => folder);
}
