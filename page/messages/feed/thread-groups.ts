import { isApart, roleNamed, standardName } from '../../../shared/mail/folder-roles.ts';
import type { MessageSummary } from '../../../shared/mail/message.ts';
import { summaryThreadLinks } from '../../../shared/mail/thread-links.ts';

/** Spam, bin and drafts never count into the conversations of an account's other folders. */
function threadFolderClass({ accountId, folder, folderRole }: MessageSummary): string {
  const own = isApart(folderRole || roleNamed(standardName(folder) ?? ''));
  return JSON.stringify([accountId, own ? folder : null]);
}

// A row is drawn anew only when its message is another object.
const counted = new WeakMap<MessageSummary, MessageSummary>();

/** Adds the size of each conversation, as far as its messages are loaded. A larger count of the server stays. */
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
  // Most changes of a long list only mark messages.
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

/** What tells a message, and every identifier that it names, within its folder class. */
type ThreadNames = { key: string; places: readonly string[] };

// Reading them is most of the work, and every change of one message groups the whole list anew.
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

/** Joins messages that name one another, or a common third one. */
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
