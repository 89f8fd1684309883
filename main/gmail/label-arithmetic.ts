import { gmailError } from './gmail-errors.ts';
import { ARCHIVE, type GmailFolder, INBOX } from './gmail-folders.ts';

/** Gmail keeps an unread mark and no read one. */
export function flagLabels({ read, starred }: { read?: unknown; starred?: unknown }) {
  if (![read, starred].every((flag) => flag === undefined || typeof flag === 'boolean')) {
    throw gmailError('Некорректные флаги письма.');
  }
  const labels = { UNREAD: read === undefined ? undefined : !read, STARRED: starred };
  const withState = (state: boolean) =>
    Object.entries(labels).flatMap(([label, isSet]) => (isSet === state ? [label] : []));
  return { addLabelIds: withState(true), removeLabelIds: withState(false) };
}

export function requireOtherFolder(from: GmailFolder, to: GmailFolder, code: string): void {
  if (from.path === to.path) throw gmailError('Письмо уже находится в этой папке.', code);
  if (to.label === 'SENT' || to.label === 'DRAFT') {
    throw gmailError('Gmail назначает эту папку автоматически.', 'GMAIL_API_FORBIDDEN');
  }
}

/** Gmail gives and takes these itself; the last one is none. */
const NOT_TAKEN: readonly unknown[] = ['SENT', 'DRAFT', 'TRASH', ARCHIVE.label];

/** The labels that bring a message out of one folder and into another. What was thrown away comes back whole. */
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
