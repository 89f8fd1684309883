import { isOutsideConversations, roleNamed, standardName } from '../../../shared/mail/folder-roles.ts';
import type { MessageSummary } from '../../../shared/mail/message.ts';
import { summaryThreadLinks } from '../../../shared/mail/thread-links.ts';

/** Letters in spam, trash and drafts don't count towards conversations in other folders. */
function threadFolderClass({ accountId, folder, folderRole }: MessageSummary): string {
  const own = isOutsideConversations(folderRole || roleNamed(standardName(folder) ?? ''));
  return JSON.stringify([accountId, own ? folder : null]);
}

// Reuses the counted copy of a message, because a new object would redraw its row.
const counted = new WeakMap<MessageSummary, MessageSummary>();

/** Adds the size of each conversation, as far as its messages are loaded. A larger count from the server is kept. */
export function groupMessageThreads(messages: MessageSummary[]): MessageSummary[] {
  if (messages.length < 2) return messages;
  const sizes = threadSizes(messages);
  return messages.map((message, index) => {
    const count = sizes[index] ?? 1;
    if (count <= 1 || count <= (message.threadCount ?? 1)) return message;
    const known = counted.get(message);
    if (known?.threadCount === count) return known;
    const result = { ...message, threadCount: count, threadCountPartial: true };
    counted.set(message, result);
    return result;
  });
}

let last: { messages: readonly MessageSummary[]; sizes: readonly number[] } = { messages: [], sizes: [] };

function threadSizes(messages: readonly MessageSummary[]): readonly number[] {
  // Most changes only set flags, which leave the conversations as they are.
  const isRegrouped =
    messages.length !== last.messages.length ||
    messages.some((message, index) => !hasSameNames(message, last.messages[index]));
  if (isRegrouped) {
    const threads = new Threads();
    const keys = messages.map((message) => threads.add(message));
    last = { messages, sizes: keys.map((key) => threads.size(key)) };
  }
  return last.sizes;
}

const NAMING = [
  'messageId',
  'inReplyTo',
  'references',
  'accountId',
  'folder',
  'folderRole',
  'uidValidity',
  'uid',
] as const;

function hasSameNames(message: MessageSummary, other: MessageSummary | undefined): boolean {
  return message === other || (other !== undefined && NAMING.every((name) => message[name] === other[name]));
}

/** A message's own identifier and those that it refers to, within its folder class. */
type ThreadNames = { key: string; places: readonly string[] };

// Cached, because reading the identifiers is most of the work, and every change groups the whole list again.
const namesByMessage = new WeakMap<MessageSummary, ThreadNames>();

function threadNames(message: MessageSummary): ThreadNames {
  const known = namesByMessage.get(message);
  if (known) return known;
  const folderClass = threadFolderClass(message);
  const { id, links } = summaryThreadLinks(message);
  const name = id ?? JSON.stringify([message.folder, message.uidValidity, message.uid]);
  const names = { key: `${folderClass} ${name}`, places: links.map((link) => `${folderClass} ${link}`) };
  namesByMessage.set(message, names);
  return names;
}

/** Union-find over message identifiers. */
class Threads {
  #parents = new Map<string, string>();
  #owners = new Map<string, string>();
  #sizes = new Map<string, number>();

  add(message: MessageSummary): string {
    const { key, places } = threadNames(message);
    if (!this.#parents.has(key)) {
      this.#parents.set(key, key);
      this.#sizes.set(key, 1);
    }
    for (const place of places) {
      const owner = this.#owners.get(place);
      if (owner === undefined) this.#owners.set(place, key);
      else this.#join(key, owner);
    }
    return key;
  }

  size(key: string): number {
    return this.#sizes.get(this.#root(key)) ?? 1;
  }

  #join(a: string, b: string): void {
    const from = this.#root(a);
    const to = this.#root(b);
    if (from === to) return;
    this.#parents.set(from, to);
    this.#sizes.set(to, (this.#sizes.get(to) ?? 1) + (this.#sizes.get(from) ?? 1));
  }

  #root(key: string): string {
    let current = key;
    for (;;) {
      const parent = this.#parents.get(current) ?? current;
      if (parent === current) return current;
      const above = this.#parents.get(parent) ?? parent;
      this.#parents.set(current, above);
      current = above;
    }
  }
}
