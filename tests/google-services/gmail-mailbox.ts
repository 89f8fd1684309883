import libmime from 'libmime';
import { createHistory } from './gmail-history.ts';
import { createLabels, isGivenByHand } from './gmail-label-store.ts';
import { headerValue, letterHeaders } from './gmail-letter.ts';
import { GoogleRefusal } from './refusals.ts';

export type GmailMessage = {
  id: string;
  threadId: string;
  labelIds: readonly string[];
  internalDate: number;
  historyId: bigint;
  source: string | Uint8Array;
};
export type NewMessage = {
  source: string | Uint8Array;
  /** The time of arrival; now by default. */
  receivedAt?: Date;
  /** By default those of a new letter. The person's own labels must exist, see `addLabel`. */
  labelIds?: readonly string[];
  /** By default the letter joins those that it answers; null begins a conversation. */
  threadId?: string | null | undefined;
};

/** A Gmail mailbox. Tests read it, and change it as the person's other devices do. */
export function createGmailMailbox(email: string, now: () => number) {
  const messages = new Map<string, GmailMessage>();
  const byMessageId = new Map<string, GmailMessage[]>();
  const history = createHistory();
  const labels = createLabels();
  let sorted: GmailMessage[] | undefined;
  let count = 0;

  function store({ source, receivedAt, labelIds = ['INBOX', 'UNREAD'], threadId }: NewMessage): GmailMessage {
    for (const label of labelIds) labels.require(label);
    count += 1;
    const id = (0x18c0_0000_0000_0000n + BigInt(count) * 0x1_0003n).toString(16);
    const headers = letterHeaders(source);
    const message: GmailMessage = {
      id,
      threadId: (threadId === undefined ? answeredThread(headers) : threadId) ?? id,
      labelIds,
      internalDate: receivedAt?.getTime() ?? now(),
      historyId: history.current(),
      source,
    };
    messages.set(id, message);
    const messageId = headerValue(headers, 'Message-ID');
    byMessageId.set(messageId, [...(byMessageId.get(messageId) ?? []), message]);
    // New mail is mostly the newest and is put at the top, because sorting 20,000 letters for each one would take too long.
    const isNewest = sorted?.[0] && isOlder(sorted[0], message);
    sorted = isNewest && sorted ? [message, ...sorted] : undefined;
    return message;
  }

  /** Two letters belong together if one refers to the other and both have the same subject. */
  function answeredThread(headers: ReturnType<typeof letterHeaders>): string | undefined {
    const references = `${headerValue(headers, 'References')} ${headerValue(headers, 'In-Reply-To')}`;
    const subject = plainSubject(headerValue(headers, 'Subject'));
    return (references.match(/<[^<>\s]+>/g) ?? [])
      .flatMap((id) => byMessageId.get(id) ?? [])
      .find(({ source }) => plainSubject(headerValue(letterHeaders(source), 'Subject')) === subject)
      ?.threadId;
  }

  const mailbox = {
    email,
    labels,
    history,
    messages: messages as ReadonlyMap<string, GmailMessage>,

    /** Adds old letters, which don't appear in the history. */
    fill: (letters: Iterable<NewMessage>) => Array.from(letters, store),
    /** Adds a letter that arrives now. */
    receive(letter: NewMessage): GmailMessage {
      const message = store(letter);
      message.historyId = history.add('messagesAdded', message);
      return message;
    },

    message(id: string): GmailMessage {
      const message = messages.get(id);
      if (!message) throw new GoogleRefusal(404, 'notFound', 'Requested entity was not found.');
      return message;
    },
    newestFirst(): readonly GmailMessage[] {
      sorted ??= [...messages.values()].sort((one, other) => (isOlder(one, other) ? 1 : -1));
      return sorted;
    },
    thread: (id: string) =>
      mailbox
        .newestFirst()
        .filter(({ threadId }) => threadId === id)
        .toReversed(),
    answeredThread,

    /** Adding present labels or removing missing ones changes nothing. */
    changeLabels(message: GmailMessage, add: readonly string[], remove: readonly string[] = []) {
      const added = add.filter((label) => !message.labelIds.includes(label));
      const removed = remove.filter((label) => message.labelIds.includes(label));
      message.labelIds = [...message.labelIds.filter((label) => !removed.includes(label)), ...added];
      if (added.length > 0) message.historyId = history.add('labelsAdded', message, added);
      if (removed.length > 0) message.historyId = history.add('labelsRemoved', message, removed);
    },
    deleteForever(id: string) {
      const message = mailbox.message(id);
      messages.delete(id);
      sorted = sorted?.filter((other) => other !== message);
      history.add('messagesDeleted', message);
    },
    deleteLabel(id: string) {
      labels.remove(id);
      for (const message of messages.values()) mailbox.changeLabels(message, [], [id]);
    },
    /** Checks that a person may set these labels. Only Gmail itself sets SENT and DRAFT. */
    requireGivenByHand(labelIds: readonly string[]) {
      for (const id of labelIds) {
        labels.require(id);
        if (!isGivenByHand(id)) throw new GoogleRefusal(400, 'invalidArgument', `Invalid label: ${id}`);
      }
    },
  };
  return mailbox;
}
export type GmailMailbox = ReturnType<typeof createGmailMailbox>;

/** The order of listings, newest first; letters of the same moment are ordered by id. */
export const isOlder = (one: GmailMessage, other: GmailMessage) =>
  one.internalDate === other.internalDate ? one.id < other.id : one.internalDate < other.internalDate;

const plainSubject = (subject: string) =>
  libmime
    .decodeWords(subject)
    .replace(/^(?:(?:re|fwd?):\s*)+/i, '')
    .trim();
