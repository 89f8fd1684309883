import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { MessagePlace, MessageSummary, ThreadListing } from '../../../shared/mail/message.ts';
import { summaryThreadLinks } from '../../../shared/mail/thread-links.ts';
import { sameMethodEpoch } from '../../mail/access/method-reference.ts';
import { threadFolders } from '../../mail/read/thread-folders.ts';
import { isCompleteFolder } from '../store/archive-folder-state.ts';
import { asListed, type LocalMail, localCatalog, localStates, withPresentPaths } from './archive-trust.ts';
import { localMessage } from './local-copies.ts';

const MAX_MESSAGES = 80;
const MAX_PASSES = 4;

/** Returns the stored part of a message's conversation, oldest first; null if the message itself isn't stored. */
export async function localThread(
  local: LocalMail,
  account: MailAccount,
  ref: MessagePlace,
): Promise<ThreadListing | null> {
  const anchor = await localMessage(local, account, ref);
  if (!anchor) return null;
  const catalog = (await localCatalog(local, account)) ?? [];
  const paths = threadFolders(catalog, anchor.folder);
  const states = await localStates(local, account, paths);
  const isWhole = paths.every((path) => {
    const state = states.get(path);
    return state && isCompleteFolder(state);
  });
  const scopes = [...states].flatMap(([path, state]) =>
    state.ready && sameMethodEpoch(state, ref.methodEpoch) ? [{ path, uidValidity: state.uidValidity }] : [],
  );

  const found = new Map([[messageKey(anchor), asListed(anchor, catalog, anchor)]]);
  const known = new Set(summaryThreadLinks(anchor).links);
  let partial = !isWhole || !local.sync.hasFreshFolderCatalog(account.id);
  let wanted = [...known];
  for (let pass = 0; pass < MAX_PASSES && wanted.length > 0 && found.size < MAX_MESSAGES; pass += 1) {
    const linked = await local.archive.findLinked(account.id, wanted, scopes);
    partial ||= linked.partial;
    wanted = [];
    // If a message is in several folders, the copy in the first of `paths` is shown.
    const inOrder = linked.messages.toSorted(
      (one, other) =>
        paths.indexOf(one.folder) - paths.indexOf(other.folder) || instant(other) - instant(one),
    );
    for (const message of inOrder) {
      const key = messageKey(message);
      if (!found.has(key) && found.size < MAX_MESSAGES) {
        const state = states.get(message.folder);
        found.set(key, asListed(message, catalog, state ?? {}));
      }
      for (const id of summaryThreadLinks(message).links) {
        if (!known.has(id)) wanted.push(id);
        known.add(id);
      }
    }
  }
  partial ||= found.size === MAX_MESSAGES || wanted.length > 0;
  const messages = [...found.values()].sort((one, other) => instant(one) - instant(other));
  return { messages: withPresentPaths(local, account, messages), partial };
}

function instant({ date }: MessageSummary): number {
  return Date.parse(date) || 0;
}

function messageKey(message: MessageSummary): string {
  return summaryThreadLinks(message).id ?? JSON.stringify([message.folder, message.uid]);
}
