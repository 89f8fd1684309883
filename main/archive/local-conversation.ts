/*
 * Gathers a conversation from stored mail by following message links from one letter across the
 * folders that may hold the rest. Matching letters contribute their own links, and the folders are
 * scanned again while that set grows, within limits on letters and passes. The result also says
 * whether parts of the conversation may be absent.
 */
import type { MailAccount } from '../../shared/accounts/account.ts';
import type { MessagePlace, MessageSummary, ThreadListing } from '../../shared/mail/message.ts';
import { type ArchiveFolderState, isCompleteFolder } from '../services/archive/archive-folder-state.ts';
import { threadFolders } from '../services/mail/mail-threads.ts';
import { sameMethodEpoch } from '../services/mail/method-reference.ts';
import { summaryThreadLinks } from '../services/mail/thread-headers.ts';
import { asListed, isOfMailbox, type LocalMail, localCatalog } from './archive-trust.ts';
import { localMessage } from './local-copies.ts';

const MAX_MESSAGES = 80;
const MAX_PASSES = 4;
const MATCHES_PER_FOLDER = 80;

type SearchedFolder = { path: string; state: ArchiveFolderState };

/** The conversation of a stored message as far as it is stored, oldest first; null without the message itself. */
export async function localConversation(
  local: LocalMail,
  account: MailAccount,
  ref: MessagePlace,
): Promise<ThreadListing | null> {
  const anchor = await localMessage(local, account, ref);
  if (!anchor) return null;
  const catalog = (await localCatalog(local, account)) ?? [];
  const paths = threadFolders(catalog, anchor.folder);
  const states = await Promise.all(paths.map((path) => local.archive.getFolder(account.id, path)));
  const isOwn = (state: ArchiveFolderState) => isOfMailbox(account, state);
  let partial =
    !local.sync.hasFreshFolderCatalog(account.id) ||
    !states.every((state) => state && isOwn(state) && isCompleteFolder(state));
  const folders = paths.flatMap((path, index): SearchedFolder[] => {
    const state = states[index];
    return state?.ready && isOwn(state) && sameMethodEpoch(state, ref.methodEpoch) ? [{ path, state }] : [];
  });

  const found = new Map([[messageKey(anchor), asListed(anchor, catalog, anchor)]]);
  const ids = new Set(summaryThreadLinks(anchor).links);
  let knownBefore = 0;
  // With ids {a}, a letter linked to a and b raises the set to 2, so another pass looks for b in
  // folders already scanned. If the size then stays 2, the loop ends.
  for (let pass = 0; pass < MAX_PASSES && ids.size > knownBefore && found.size < MAX_MESSAGES; pass += 1) {
    knownBefore = ids.size;
    for (const { path, state } of folders) {
      const { messages, hasMore } = await local.archive.listPage(account.id, path, state.uidValidity, {
        limit: MATCHES_PER_FOLDER,
        matches: (summary) => summaryThreadLinks(summary).links.some((id) => ids.has(id)),
      });
      partial ||= hasMore;
      for (const message of messages) {
        if (found.size >= MAX_MESSAGES) break;
        const key = messageKey(message);
        if (!found.has(key)) found.set(key, asListed(message, catalog, state));
        for (const id of summaryThreadLinks(message).links) ids.add(id);
      }
    }
  }
  // Links added in the last pass have not been looked up in every folder.
  partial ||= found.size >= MAX_MESSAGES || ids.size > knownBefore;
  // An unreadable date would give NaN and an inconsistent order, so it counts as 1970.
  const instant = ({ date }: MessageSummary) => Date.parse(date) || 0;
  return { messages: [...found.values()].sort((one, other) => instant(one) - instant(other)), partial };
}

/**
 * Copies of a letter in several folders share an id and are listed once. Without an id, folder and
 * UID keep letters apart.
 */
function messageKey(message: MessageSummary): string {
  return summaryThreadLinks(message).id ?? JSON.stringify([message.folder, message.uid]);
}
