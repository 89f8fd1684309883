import type { MessageSummary } from '../../../shared/mail/message.ts';

const IDENTIFIER = /<[^\s<>]{1,998}>/g;
const OWN_CLASS_ROLES = new Set(['\\Junk', '\\Trash', '\\Drafts']);
const OWN_CLASS_NAMES = new Set(['junk', 'spam', 'trash', 'drafts']);

/** Spam, bin and drafts never count into the conversations of an account's other folders. */
function threadFolderClass({ accountId, folder, folderRole }: MessageSummary): string {
  const own = folderRole ? OWN_CLASS_ROLES.has(folderRole) : OWN_CLASS_NAMES.has(folder.toLowerCase());
  return JSON.stringify([accountId, own ? folder : null]);
}

// A row is drawn anew only when its message is another object.
const counted = new WeakMap<MessageSummary, MessageSummary>();

/** Adds the size of each conversation, as far as its messages are loaded. A larger count of the server stays. */
export function groupMessageThreads(messages: MessageSummary[]): MessageSummary[] {
  if (messages.length < 2) return messages;
  const threads = new Threads();
  const keys = messages.map((message) => threads.add(message));
  return messages.map((message, index) => {
    const count = threads.size(keys[index] ?? '');
    if (count <= 1 || count <= (message.threadCount ?? 1)) return message;
    const known = counted.get(message);
    if (known?.threadCount === count) return known;
    const result = { ...message, threadCount: count, threadCountPartial: true };
    counted.set(message, result);
    return result;
  });
}

/** Joins messages that name one another, or a common third one. */
class Threads {
  #parents = new Map<string, string>();
  #owners = new Map<string, string>();
  #sizes = new Map<string, number>();

  add(message: MessageSummary): string {
    const folderClass = threadFolderClass(message);
    const own = message.messageId.match(IDENTIFIER)?.[0];
    const name = own ?? JSON.stringify([message.folder, message.uidValidity, message.uid]);
    const key = `${folderClass} ${name}`;
    if (!this.#parents.has(key)) {
      this.#parents.set(key, key);
      this.#sizes.set(key, 1);
    }
    const named = [message.inReplyTo ?? '', ...(message.references ?? [])].join(' ').match(IDENTIFIER) ?? [];
    for (const token of own ? [own, ...named] : named) {
      const place = `${folderClass} ${token}`;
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
