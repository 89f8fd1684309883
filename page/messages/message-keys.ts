import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import { folderScope } from '../../shared/mail/listing.ts';
import type { MessageRef, MessageSummary } from '../../shared/mail/message.ts';

const collator = new Intl.Collator('ru');

// Messages never change once made, and lists of thousands ask for their keys at every turn.
const keys = new WeakMap<MessageRef, string>();

/** What tells one listed message from every other, in selections, drags, the reader and the feed. */
export function messageKey(message: MessageRef): string {
  const known = keys.get(message);
  if (known !== undefined) return known;
  const { accountId, folder, uidValidity = '', uid, methodEpoch } = message;
  const place = [accountId, folder, uidValidity, uid];
  const key = JSON.stringify(methodEpoch === undefined ? place : [...place, methodEpoch]);
  keys.set(message, key);
  return key;
}

/** The same before and after a letter is moved. Copies of one e-mail share it. */
export function letterKey(message: MessageSummary): string {
  const { accountId, emailId, messageId } = message;
  return JSON.stringify([accountId, emailId || messageId || messageKey(message)]);
}

/** The reference that bridge calls take, without anything else of a summary. */
export function messageRef({ accountId, folder, uid, uidValidity, methodEpoch }: MessageRef): MessageRef {
  return {
    accountId,
    folder,
    uid,
    ...(uidValidity === undefined ? {} : { uidValidity }),
    ...(methodEpoch === undefined ? {} : { methodEpoch }),
  };
}

export function methodEpochsByAccount(accounts: readonly PublicMailAccount[]): Record<string, number> {
  const epochs: Record<string, number> = {};
  for (const { id, cloudConnection } of accounts) {
    if (cloudConnection?.methodEpoch !== undefined) epochs[id] = cloudConnection.methodEpoch;
  }
  return epochs;
}

/** The listing scope that a message came from. */
export function feedScopeKey(message: MessageSummary, allFolders: boolean): string {
  if (!allFolders) return message.accountId;
  return folderScope(message.accountId, message.scopePath ?? message.folder);
}

export function scopeAccount(scope: string, allFolders: boolean): string {
  return allFolders ? String(JSON.parse(scope)[0]) : scope;
}

/** Newest first. Sorts the list it is given, which every list the page shows has passed through. */
export function sortMessageSummaries<Message extends MessageSummary>(messages: Message[]): Message[] {
  const dated = messages.map((message) => {
    const time = Date.parse(message.date);
    return { message, time: Number.isNaN(time) ? Number.NEGATIVE_INFINITY : time };
  });
  dated.sort(
    (a, b) =>
      b.time - a.time ||
      compareTexts(a.message.accountId, b.message.accountId) ||
      compareTexts(a.message.folder, b.message.folder) ||
      b.message.uid - a.message.uid,
  );
  for (const [index, { message }] of dated.entries()) messages[index] = message;
  return messages;
}

function compareTexts(a: string, b: string): number {
  return a === b ? 0 : collator.compare(a, b);
}

/** Both lists in one, the newer copy of a message winning. */
export function mergeMessageSummaries<Message extends MessageSummary>(
  older: readonly Message[],
  newer: readonly Message[],
): Message[] {
  const byKey = new Map<string, Message>();
  for (const message of older) byKey.set(messageKey(message), message);
  for (const message of newer) byKey.set(messageKey(message), message);
  return sortMessageSummaries([...byKey.values()]);
}

/** Fills empty previews from `sources`. Answers the same list when there was nothing to fill. */
export function fillMissingPreviews<Message extends MessageSummary>(
  messages: Message[],
  sources: readonly MessageSummary[],
): Message[] {
  if (messages.every((message) => message.preview)) return messages;
  const previews = new Map<string, string>();
  for (const source of sources) if (source.preview) previews.set(messageKey(source), source.preview);
  let filled = false;
  const result = messages.map((message) => {
    const preview = message.preview ? undefined : previews.get(messageKey(message));
    if (!preview) return message;
    filled = true;
    return { ...message, preview };
  });
  return filled ? result : messages;
}

/** One row for each e-mail that is listed from several folders, the inbox copy before the others. */
export function collapseEmailCopies<Message extends MessageSummary>(messages: readonly Message[]): Message[] {
  const kept: Message[] = [];
  const copies = new Map<string, Message>();
  for (const message of messages) {
    if (!message.emailId) {
      kept.push(message);
      continue;
    }
    const key = JSON.stringify([message.accountId, message.emailId]);
    if (!copies.has(key) || message.folder.toUpperCase() === 'INBOX') copies.set(key, message);
  }
  return sortMessageSummaries([...kept, ...copies.values()]);
}

/** A group's messages with those that were opened from it and have since left it by being read. */
export function mergeRetainedMessages(
  group: MessageSummary[],
  retained: readonly MessageSummary[],
  removedKeys: ReadonlySet<string>,
): MessageSummary[] {
  if (retained.length === 0) return group;
  return mergeMessageSummaries(
    retained.filter((message) => !removedKeys.has(messageKey(message))),
    group,
  );
}

export function sanitizeUnreadCounts(counts: Record<string, unknown>): Record<string, number> {
  return Object.fromEntries(
    Object.entries(counts).filter(
      (entry): entry is [string, number] => Number.isSafeInteger(entry[1]) && Number(entry[1]) >= 0,
    ),
  );
}
