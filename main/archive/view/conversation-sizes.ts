import { isManagedGmail, type MailAccount } from '../../../shared/accounts/account.ts';
import type { MessageSummary } from '../../../shared/mail/message.ts';
import type { FolderPage, ListedMessages } from '../../mail/access/mail-access.ts';
import { threadFolders } from '../../mail/read/thread-folders.ts';
import type { ArchiveFolderEntry } from '../store/archive-folder-entry.ts';
import { isCompleteFolder } from '../store/archive-folder-state.ts';
import { type LocalMail, localCatalog, localStates } from './archive-trust.ts';

type Listing = {
  account: MailAccount;
  options: ListedMessages;
  /** Set if the messages come from the archive, with its folder list. Missing if they come from the server. */
  archived?: { catalog: readonly ArchiveFolderEntry[] };
  /** Called when better counts are available. */
  onChange: () => void;
};

/** Adds the size of its conversation to each message, if the archive knows it. */
export async function countedMessages(
  local: LocalMail,
  messages: MessageSummary[],
  listing: Listing,
): Promise<MessageSummary[]> {
  const { account, options, archived } = listing;
  const isUncounted = options.search?.exactSender || (isManagedGmail(account) && !archived);
  if (messages.length === 0 || isUncounted) return messages;
  return countThreads(local, messages, listing).catch(() => messages);
}

/** Adds the sizes of conversations to the pages of several folders, counting them together. */
export async function countAcrossFolders(
  local: LocalMail,
  pages: readonly FolderPage[],
  listing: Listing,
): Promise<FolderPage[]> {
  const messages = pages.flatMap(({ page }) => page?.messages ?? []);
  const counted = await countedMessages(local, messages, listing);
  let start = 0;
  return pages.map((entry) => {
    if (!entry.page) return entry;
    const end = start + entry.page.messages.length;
    const ofPage = counted.slice(start, end);
    start = end;
    return { ...entry, page: { ...entry.page, messages: ofPage } };
  });
}

async function countThreads(
  local: LocalMail,
  messages: MessageSummary[],
  { account, archived, onChange }: Listing,
): Promise<MessageSummary[]> {
  const catalog = archived?.catalog ?? (await localCatalog(local, account)) ?? [];
  if (catalog.length === 0) return messages;
  const searched = new Set(threadFolders(catalog, 'INBOX'));
  const listed = new Set(messages.map(({ folder }) => folder));
  const paths = catalog.map(({ path }) => path).filter((path) => searched.has(path) || listed.has(path));
  const states = await localStates(local, account, paths);
  for (const [path, { ready }] of states) if (!ready) states.delete(path);
  const isComplete = (path: string) => {
    const state = states.get(path);
    return state !== undefined && isCompleteFolder(state);
  };
  const isWhole =
    archived !== undefined && local.sync.hasFreshFolderCatalog(account.id) && [...searched].every(isComplete);

  const scopes = [...states].map(([path, { uidValidity }]) => ({
    path,
    uidValidity,
    isolated: !searched.has(path),
  }));
  const counts = await local.archive.findThreadCounts(account.id, messages, scopes, onChange);
  return messages.map((message) => {
    const { count, partial } = counts.get(message) ?? {};
    if (count === undefined) return message;
    const isCertain =
      !partial &&
      isWhole &&
      states.get(message.folder)?.uidValidity === message.uidValidity &&
      isComplete(message.folder);
    if (count <= 1 && !isCertain) return message;
    return { ...message, threadCount: count, threadCountPartial: !isCertain };
  });
}
