import { flagChangesOf } from '../../shared/mail/flag-changes.ts';
import { samePath } from '../../shared/mail/folder.ts';
import type {
  MailAction,
  MailActionResult,
  MailListQuery,
  SearchFilters,
} from '../../shared/mail/listing.ts';
import { messageKey, messageRef } from '../model/message-keys.ts';
import { sortMessageSummaries } from '../model/message-lists.ts';
import { DEFAULT_FOLDERS } from '../model/standard-folders.ts';
import type { MailService } from '../workspace/mail-service.ts';
import { type DemoMessage, demoMessages } from './demo-messages.ts';

const MISSING = 'Письмо уже отсутствует в папке.';
const FOLDERS = DEFAULT_FOLDERS.filter(({ id }) => id !== 'starred' && id !== 'drafts').map(
  ({ id, label }) => ({ path: id, name: label, specialUse: null }),
);

/** Serves made-up letters from the page's memory. Changes last until the page is closed. */
export function createDemoMail(): MailService {
  let messages = demoMessages;

  function act(actions: readonly MailAction[]): MailActionResult[] {
    const done = applyDemoBatch(messages, actions);
    messages = done.messages;
    return done.results;
  }

  return {
    async listMessages(query) {
      return {
        messages: sortMessageSummaries(messages.filter((message) => isListed(message, query))),
        errors: [],
        hasMore: false,
        nextCursor: {},
        inboxUnread: countUnread(messages),
        restartedScopes: [],
        checkedScopes: [],
        cachedScopes: [],
        offlineAccounts: [],
      };
    },
    async readMessage(reference) {
      act([{ ...reference, action: 'read' }]);
      const message = messages.find((candidate) => messageKey(candidate) === messageKey(reference));
      if (!message) throw new Error(MISSING);
      return message;
    },
    async updateMessage({ read, starred, ...reference }) {
      if (read !== undefined) act([{ ...reference, action: read ? 'read' : 'unread' }]);
      if (starred !== undefined) act([{ ...reference, action: starred ? 'star' : 'unstar' }]);
    },
    async moveMessage(move) {
      const [result] = act([{ action: 'move', ...move }]);
      return { ok: true, destination: result?.undo?.folder ?? move.folder };
    },
    batchMessages: async (actions) => act(actions),
    listFolders: async () => FOLDERS,
  };
}

function isListed(message: DemoMessage, query: MailListQuery): boolean {
  const { allFolders, folder, accountId, exactSender, filters = {} } = query;
  return (
    (allFolders || message.folder === folder) &&
    (!accountId || message.accountId === accountId) &&
    (!exactSender || message.from.address === exactSender) &&
    matchesDemoFilter(message, query.query ?? '', filters)
  );
}

function countUnread(messages: readonly DemoMessage[]): Record<string, number> {
  const counts = Object.fromEntries(messages.map(({ accountId }) => [accountId, 0]));
  for (const { accountId, folder, read } of messages) {
    if (folder === 'INBOX' && !read) counts[accountId] = (counts[accountId] ?? 0) + 1;
  }
  return counts;
}

/** Searches the texts that a user sees of a letter. */
export function matchesDemoFilter(message: DemoMessage, query: string, filters: SearchFilters): boolean {
  const { from, since = '', until, attachmentsOnly } = filters;
  const day = message.date.slice(0, 10);
  const sender = `${message.from.name} ${message.from.address}`;
  if (attachmentsOnly && !message.hasAttachments) return false;
  if (day < since || (until && day > until)) return false;
  if (from && !contains(sender, from)) return false;
  const recipients = message.to.map(({ name, address }) => `${name} ${address}`);
  const texts = [message.subject, sender, message.text, ...recipients];
  return texts.some((text) => contains(text, query.trim()));
}

const contains = (text: string, part: string) => text.toLowerCase().includes(part.toLowerCase());

const TARGETS = { archive: 'Archive', trash: 'Trash', spam: 'Junk' } as const;

export function applyDemoBatch(
  messages: readonly DemoMessage[],
  actions: readonly MailAction[],
): { messages: DemoMessage[]; results: MailActionResult[] } {
  const byKey = new Map(messages.map((message) => [messageKey(message), message]));
  const results = actions.map((action): MailActionResult => {
    const key = messageKey(action);
    const message = byKey.get(key);
    if (!message) return { missing: true, error: MISSING };
    const flags = flagChangesOf(action.action);
    if (flags) {
      byKey.set(key, { ...message, ...flags });
      return { moved: false };
    }
    const folder =
      action.action in TARGETS ? TARGETS[action.action as keyof typeof TARGETS] : action.destination;
    if (!folder || samePath(folder, message.folder)) return { moved: false };
    const moved = { ...message, folder };
    byKey.set(key, moved);
    const { summary } = action;
    const undo = { ...messageRef(moved), action: 'move', destination: message.folder } as const;
    return { moved: true, undo: { ...undo, ...(summary && { summary }) } };
  });
  return { messages: [...byKey.values()], results };
}
