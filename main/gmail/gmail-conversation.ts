/*
 * Lists the conversation around one message. The reference is resolved to a Gmail id, a small
 * request reads that message's labels and thread, and a second one loads the thread. Each message
 * is then shown in the requested folder if it is there, otherwise in another that fits: opened
 * from the inbox, a reply labelled only SENT appears in Sent.
 */
import type { MailAccount } from '../../shared/accounts/account.ts';
import type { ThreadListing } from '../../shared/mail/message.ts';
import type { AccountMessageRef } from '../mail/access/mail-access.ts';
import type { FolderList } from './folder-list.ts';
import { invalidResponse, messageGone } from './gmail-errors.ts';
import { inFolder, messageFolder } from './gmail-folders.ts';
import { asGmailMessage, messageSummary, summaryFields } from './gmail-message.ts';
import type { BeginOperation } from './gmail-operation.ts';
import { messageRef } from './gmail-references.ts';
import { isGmailId } from './gmail-values.ts';

/**
 * Five times the client's default limit, because one reply carries a whole thread.
 */
const MAX_REPLY_BYTES = 5_000_000;
const MAX_MESSAGES = 100;

type Dependencies = { begin: BeginOperation; folders: FolderList };

/** The messages of the same Gmail thread, oldest first. */
export async function listThread(
  { begin, folders }: Dependencies,
  account: MailAccount,
  ref: AccountMessageRef,
): Promise<ThreadListing> {
  const operation = await begin(account);
  const { ask, numbers } = operation;
  const { id, folder } = await messageRef(folders, operation, ref);
  const query = { format: 'minimal', fields: 'id,threadId,labelIds' };
  const anchor = asGmailMessage(await ask(`/messages/${id}`, { query }));
  if (!inFolder(anchor.labelIds, folder)) throw messageGone();
  if (!isGmailId(anchor.threadId)) throw invalidResponse();

  const { messages } = await ask(`/threads/${anchor.threadId}`, {
    query: { format: 'full', fields: `messages(${summaryFields})` },
    maxBytes: MAX_REPLY_BYTES,
  });
  if (!Array.isArray(messages)) throw invalidResponse();
  const thread = messages.map(asGmailMessage);
  // The message can disappear between the two requests.
  if (!thread.some((message) => message.id === id)) throw messageGone();
  // Waste is hidden, except for the requested message, which may itself have been opened from
  // Trash or Junk.
  const eligible = thread.filter(
    (message) =>
      message.id === id || !message.labelIds.some((label) => label === 'TRASH' || label === 'SPAM'),
  );
  const newest = eligible.slice(-MAX_MESSAGES);
  // The requested message stays even when it is too old. With 150 eligible messages and the third
  // one requested, 101 are selected and the list is partial.
  const selected = eligible.filter((message) => message.id === id || newest.includes(message));

  const uids = numbers.assign(selected.map((message) => message.id));
  const summaries = selected.map((message) =>
    messageSummary(operation, messageFolder(message.labelIds, folder), message, uids.get(message.id)),
  );
  return {
    messages: summaries.sort((one, other) => Date.parse(one.date) - Date.parse(other.date)),
    partial: selected.length < eligible.length,
  };
}
