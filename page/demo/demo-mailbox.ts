import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { MailAction, MailActionResult, SearchFilters } from '../../shared/mail/listing.ts';
import { flagChangesOf } from '../messages/flag-changes.ts';
import { messageKey, messageRef } from '../messages/message-keys.ts';
import { sameFolderPath } from '../messages/standard-folders.ts';
import type { OpenMessage } from '../workspace/workspace-state.ts';

export const DEMO_ACCOUNTS: PublicMailAccount[] = [
  {
    id: 'demo-work',
    provider: 'yandex',
    email: 'work@example.test',
    displayName: 'Рабочая почта',
    color: '#4f70db',
  },
  {
    id: 'demo-personal',
    provider: 'gmail',
    email: 'personal@example.test',
    displayName: 'Личная почта',
    color: '#d18c44',
  },
];
export const demoMessages: OpenMessage[] = [];

/** The demo's own search: plain text in what a user sees of a message. */
export function matchesDemoFilter(message: OpenMessage, query: string, _filters: SearchFilters): boolean {
  return `${message.subject} ${message.from.name}`.toLowerCase().includes(query.trim().toLowerCase());
}

const TARGETS = { archive: 'Archive', trash: 'Trash', spam: 'Junk' } as const;

/** What the main process would do, done to the demo messages. */
export function applyDemoBatch(
  messages: readonly OpenMessage[],
  actions: readonly MailAction[],
): { messages: OpenMessage[]; results: MailActionResult[] } {
  const byKey = new Map(messages.map((message) => [messageKey(message), message]));
  const results = actions.map((action): MailActionResult => {
    const key = messageKey(action);
    const message = byKey.get(key);
    if (!message) return { missing: true, error: 'Письмо уже отсутствует в папке.' };
    const flags = flagChangesOf(action.action);
    if (flags) {
      byKey.set(key, { ...message, ...flags });
      return { moved: false };
    }
    const folder =
      action.action in TARGETS ? TARGETS[action.action as keyof typeof TARGETS] : action.destination;
    if (!folder || sameFolderPath(folder, message.folder)) return { moved: false };
    const moved = { ...message, folder };
    byKey.set(key, moved);
    return { moved: true, undo: { ...messageRef(moved), action: 'move', destination: message.folder } };
  });
  return { messages: [...byKey.values()], results };
}
