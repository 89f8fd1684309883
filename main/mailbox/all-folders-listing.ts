import type { MailAccount } from '../../shared/accounts/account.ts';
import { type CursorListing, folderScope, type ListPosition } from '../../shared/mail/listing.ts';
import type { JsonRecord } from '../../shared/records.ts';
import { UserError } from '../../shared/user-error.ts';
import { mailError } from '../kit/mail-error.ts';
import type { FolderPage, FolderPages } from '../mail/access/mail-access.ts';
import { accountPosition } from './listing-query.ts';
import {
  addFailure,
  addInboxUnread,
  addPage,
  emptyListing,
  type ListingMail,
  type ListingRequest,
} from './merged-listing.ts';

type FolderPositions = Map<string, ListPosition | null>;

/** Lists all folders of all accounts at once. Each folder has its own position in the cursor. */
export async function listAllFolderPages(
  mail: ListingMail,
  accounts: readonly MailAccount[],
  { options, cursor, verify, signal }: ListingRequest,
  groupByFolder: boolean,
): Promise<CursorListing> {
  const byAccount = folderPositions(cursor);
  const answers = await Promise.allSettled(
    accounts.map(async (account) => {
      const positions = byAccount.get(account.id) ?? new Map();
      const verifyMessages = verify.get(account.id);
      const request = { ...options, positions, groupByFolder, ...(verifyMessages && { verifyMessages }) };
      return mail.listAcrossFolders(account, request, signal);
    }),
  );

  const listing: CursorListing = { ...emptyListing(), availableScopes: [], checkedAccounts: [] };
  for (const [index, answer] of answers.entries()) {
    const account = accounts[index];
    if (!account) continue;
    if (answer.status === 'rejected') {
      addFailure(listing, account.id, answer.reason);
      for (const [path, position] of byAccount.get(account.id) ?? []) {
        listing.nextCursor[folderScope(account.id, path)] = position;
      }
    } else if (answer.value) {
      addAccountFolders(listing, account.id, answer.value);
      if (options.inboxStatus) addInboxUnread(listing, account.id, answer.value.inboxUnread);
    }
  }
  return listing;
}

/** Groups the cursor's positions by account and folder. */
function folderPositions(cursor: JsonRecord): Map<string, FolderPositions> {
  const byAccount = new Map<string, FolderPositions>();
  for (const key of Object.keys(cursor)) {
    const position = accountPosition(cursor, key);
    if (position === undefined) continue;
    const [accountId, path] = parseFolderScope(key);
    const folders = byAccount.get(accountId) ?? new Map();
    byAccount.set(accountId, folders.set(path, position));
  }
  return byAccount;
}

function parseFolderScope(key: string): [accountId: string, path: string] {
  try {
    const [accountId, path, ...rest]: unknown[] = JSON.parse(key);
    if (typeof accountId === 'string' && typeof path === 'string' && rest.length === 0) {
      return [accountId, path];
    }
  } catch {
    // Not JSON: reported below like any other invalid key.
  }
  throw new UserError('Некорректная позиция в папке.');
}

function addAccountFolders(listing: CursorListing, accountId: string, answer: FolderPages): void {
  if (!answer.cached) listing.checkedAccounts?.push(accountId);
  if (answer.offline) listing.offlineAccounts.push(accountId);
  if (answer.error) addFailure(listing, accountId, answer.error);
  for (const folder of answer.pages) {
    const scope = folderScope(accountId, folder.path);
    listing.availableScopes?.push(scope);
    if (folder.error) {
      listing.errors.push({ accountId, message: `${folder.path}: ${mailError(folder.error)}` });
    }
    if (folder.error && !folder.page) {
      if (folder.position !== undefined) listing.nextCursor[scope] = folder.position;
    } else {
      listing.nextCursor[scope] = folder.page?.next ?? null;
      if (folder.page) addPage(listing, scope, markForeignFolders(folder.page, folder.path));
    }
  }
}

/** Gmail's folder of all mail also lists messages of other folders, which get its path as `scopePath`. */
function markForeignFolders(page: NonNullable<FolderPage['page']>, path: string) {
  const messages = page.messages.map((message) =>
    message.folder === path ? message : { ...message, scopePath: path },
  );
  return { ...page, messages };
}
