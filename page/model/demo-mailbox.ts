import { flagChangesOf } from '../../shared/mail/flag-changes.ts';
import { samePath } from '../../shared/mail/folder.ts';
import type { MailAction, MailActionResult, SearchFilters } from '../../shared/mail/listing.ts';
import type { OpenMessage } from '../workspace/workspace-state.ts';
import { messageKey, messageRef } from './message-keys.ts';

/** The demo's own search: plain text in what a user sees of a message. */
export function matchesDemoFilter(message: OpenMessage, query: string, filters: SearchFilters): boolean {
  const { from, since = '', until, attachmentsOnly } = filters;
  const day = message.date.slice(0, 10);
  const sender = `${message.from.name} ${message.from.address}`;
  if (attachmentsOnly && !message.hasAttachments) return false;
  if (day < since || (until && day > until)) return false;
  if (from && !contains(sender, from)) return false;
  const recipients = message.to.map(({ name, address }) => `${name} ${address}`);
  const texts = [message.subject, sender, message.text ?? message.preview, ...recipients];
  return texts.some((text) => contains(text, query.trim()));
}

const contains = (text: string, part: string) => text.toLowerCase().includes(part.toLowerCase());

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
    if (!folder || samePath(folder, message.folder)) return { moved: false };
    const moved = { ...message, folder };
    byKey.set(key, moved);
    return { moved: true, undo: { ...messageRef(moved), action: 'move', destination: message.folder } };
  });
  return { messages: [...byKey.values()], results };
}
