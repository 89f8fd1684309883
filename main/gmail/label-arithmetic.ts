import { gmailError } from './gmail-errors.ts';
import { ARCHIVE, type GmailFolder, INBOX } from './gmail-folders.ts';

/** Gmail has a label for unread messages, but none for read ones. */
export function flagLabels({ read, starred }: { read?: unknown; starred?: unknown }) {
  if (![read, starred].every((flag) => flag === undefined || typeof flag === 'boolean')) {
    throw gmailError('Некорректные флаги письма.');
  }
  const labels = { UNREAD: read === undefined ? undefined : !read, STARRED: starred };
  const withState = (state: boolean) =>
    Object.entries(labels).flatMap(([label, isSet]) => (isSet === state ? [label] : []));
  return { addLabelIds: withState(true), removeLabelIds: withState(false) };
}

export function requireOtherFolder(from: GmailFolder, to: GmailFolder): void {
  if (from.path === to.path) throw gmailError('Письмо уже находится в этой папке.', 'VALIDATION');
  if (to.label === 'SENT' || to.label === 'DRAFT') {
    throw gmailError('Gmail назначает эту папку автоматически.', 'GMAIL_API_FORBIDDEN');
  }
}

/** Gmail sets and removes SENT, DRAFT and TRASH itself. ARCHIVE isn't a real label. */
const NOT_TAKEN: readonly unknown[] = ['SENT', 'DRAFT', 'TRASH', ARCHIVE.label];

/** The label changes that move a message between folders. A message restored from the trash keeps its other labels. */
export function movedLabels(
  from: GmailFolder,
  to: GmailFolder,
  { isTrashed, isSpam }: { isTrashed: boolean; isSpam: boolean },
): { add: string[]; remove: string[] } {
  const remove = new Set<string>();
  if (from.label && !NOT_TAKEN.includes(from.label)) remove.add(from.label);
  if (to.label === ARCHIVE.label || (isTrashed && to.label !== INBOX.label)) remove.add(INBOX.label);
  if (to.label !== 'SPAM' && isSpam) remove.add('SPAM');
  return { add: to.label && to.label !== ARCHIVE.label ? [to.label] : [], remove: [...remove] };
}
