import { isManagedGmail, type MailAccount } from '../../shared/accounts/account.ts';
import { type MailFolder, samePath } from '../../shared/mail/folder.ts';
import { isOutsideConversations } from '../../shared/mail/folder-roles.ts';
import {
  type CursorListing,
  folderScope,
  type MailListQuery,
  newestFirst,
} from '../../shared/mail/listing.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';
import { folderPathFor } from '../mail/change/mail-folder-roles.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { confirmedFolder } from './folder-paths.ts';
import { flagsMatch, messageMatches } from './listing-match.ts';
import type { MailMutationJob } from './mail-mutation.ts';
import type { MailMutationQueue } from './mail-mutation-queue.ts';
import { type ProjectedMessage, playJobs, referenceKey } from './projected-messages.ts';
import { isPending } from './queued-jobs.ts';

/** Applies the queued changes of the accounts to a listing from their servers or the archive. */
export function projectMessages(
  page: CursorListing,
  request: MailListQuery,
  accounts: readonly MailAccount[],
  profile: ProfileDocument,
  queue: Pick<MailMutationQueue, 'jobsFor' | 'foldersFor'>,
): CursorListing {
  let projected = page;
  for (const account of accounts) {
    const jobs = queue.jobsFor(profile, account);
    if (jobs.length === 0) continue;
    const folders = queue.foldersFor(profile, account);
    projected = projectAccount(projected, request, account, jobs, folders);
  }
  return projected === page ? page : { ...projected, messages: newestFirst(projected.messages) };
}

/**
 * Returns the listed messages that no change has moved, in their state after all changes. Others have left the folder, or
 * were moved there.
 */
export function unmovedMessages(
  messages: readonly MessageSummary[],
  account: MailAccount,
  profile: ProfileDocument,
  queue: Pick<MailMutationQueue, 'jobsFor' | 'foldersFor'>,
): MessageSummary[] {
  const folders = queue.foldersFor(profile, account);
  const played = playJobs(account.id, queue.jobsFor(profile, account), folders, messages, []);
  return played.messages
    .filter(({ listedIn, moved, brought, gone }) => listedIn !== undefined && !moved && !brought && !gone)
    .map(({ message }) => message);
}

function projectAccount(
  page: CursorListing,
  request: MailListQuery,
  account: MailAccount,
  jobs: readonly MailMutationJob[],
  folders: readonly MailFolder[],
): CursorListing {
  const accountId = account.id;
  const isOwn = (entry: { accountId: string }) => entry.accountId === accountId;
  const isForeign = (entry: { accountId: string }) => !isOwn(entry);
  const listedFolder = confirmedFolder(
    jobs,
    folderPathFor(folders, request.folder || 'INBOX', request.exactFolder),
  );
  const covers = (folder: string) => request.allFolders === true || samePath(folder, listedFolder);
  const scopeOf = (folder: string) => (request.allFolders ? folderScope(accountId, folder) : accountId);

  const played = playJobs(
    accountId,
    jobs,
    folders,
    page.messages.filter(isOwn),
    (page.observed ?? []).filter(isOwn),
  );
  // Gmail removes a deleted letter from all other folders.
  const thrownAway = new Set(
    played.messages.flatMap(({ message, moved, gone }) =>
      isManagedGmail(account) && moved && !gone && isOutsideConversations(message.folderRole)
        ? message.uid
        : [],
    ),
  );
  const messages = played.messages.filter((projected) => {
    const { message, listedIn, moved, flagged, gone } = projected;
    if (thrownAway.has(message.uid) && !isOutsideConversations(message.folderRole)) return false;
    // The server knows which folder a role like "Trash" means, even if the program doesn't yet.
    const stays = listedIn !== undefined && !moved;
    if (gone || !(stays || covers(message.folder))) return false;
    if (listedIn !== undefined) return !(moved || flagged) || flagsMatch(message, request);
    return joinsPage(projected, page, request, scopeOf(message.folder)) && messageMatches(message, request);
  });
  const observed = played.observed.filter(({ folder }) => covers(folder));
  const added = messages
    .filter(({ listedIn }) => listedIn === undefined)
    .map(({ message }) => scopeOf(message.folder));

  const shown = { messages: messages.map(({ message }) => message), observed };
  // Gmail reports each change once. Without a new point in its history, the next request asks for the same changes.
  const { [accountId]: reached, ...gmailHistory } = page.gmailHistory ?? {};
  const asksAgain = page.deltaScopes?.includes(accountId) && hidesNews(page, shown, jobs, accountId);
  return {
    ...page,
    ...(asksAgain && { gmailHistory }),
    messages: [...page.messages.filter(isForeign), ...shown.messages],
    ...((page.observed || observed.length > 0) && {
      observed: [...(page.observed ?? []).filter(isForeign), ...observed],
    }),
    ...(request.cacheOnly && { cachedScopes: [...new Set([...(page.cachedScopes ?? []), ...added])] }),
    ...(page.availableScopes && {
      availableScopes: [...new Set([...page.availableScopes, ...folders.map(({ path }) => scopeOf(path))])],
    }),
  };
}

type States = Pick<CursorListing, 'messages' | 'observed'>;

/**
 * Returns true if completed changes by the user hide what was changed elsewhere. Listings apply them for two minutes.
 * Letters with a pending change don't count, because the server reports them again afterwards.
 */
function hidesNews(
  told: States,
  shown: States,
  jobs: readonly MailMutationJob[],
  accountId: string,
): boolean {
  const pending = jobs.filter(isPending).flatMap(({ messages = [] }) => messages);
  const reportedAgain = new Set(pending.map(({ source }) => referenceKey(source)));
  const statesIn = ({ messages, observed = [] }: States) =>
    [...messages, ...observed].flatMap((entry) =>
      entry.accountId === accountId ? [[referenceKey(entry), `${entry.read} ${entry.starred}`] as const] : [],
    );
  const shownStates = new Map(statesIn(shown));
  return statesIn(told).some(([key, state]) => !reportedAgain.has(key) && shownStates.get(key) !== state);
}

/** Returns true if a message that the server didn't list belongs to this page. */
function joinsPage(
  { message, moved }: ProjectedMessage,
  { nextCursor }: CursorListing,
  request: MailListQuery,
  scope: string,
): boolean {
  if (request.cursor && Object.hasOwn(request.cursor, scope)) return false;
  // Only moves and filters by flags can add messages to a listing.
  if (!moved && !request.unreadOnly && !request.starredOnly) return false;
  const next = nextCursor[scope];
  if (!next || next.pageToken || next.beforeDate || next.uidValidity !== message.uidValidity) return true;
  return message.uid >= next.beforeUid;
}
