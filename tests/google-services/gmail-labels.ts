/*
 * Connects the label requests with the labels of a mailbox, whose store checks names and ids. The
 * list returns the labels without counts, and only a request for a single label counts its
 * messages. Deleting goes through the mailbox rather than the store, because the label must also
 * disappear from the messages.
 */
import { isText, readForm } from '../stand-ins/forms.ts';
import type { Endpoint } from './chapter.ts';
import type { Shape } from './field-mask.ts';
import type { GmailCall } from './gmail.ts';
import type { GmailLabel } from './gmail-label-store.ts';
import type { GmailMailbox } from './gmail-mailbox.ts';

const label: Shape = { id: true, name: true, type: true, messagesTotal: true, messagesUnread: true };

function withCounts({ messages }: GmailMailbox, { id, name, type }: GmailLabel) {
  // Counted anew for each request, so the numbers cannot differ from the stored messages.
  const labelled = [...messages.values()].filter(({ labelIds }) => labelIds.includes(id));
  const messagesUnread = labelled.filter(({ labelIds }) => labelIds.includes('UNREAD')).length;
  return { id, name, type, messagesTotal: labelled.length, messagesUnread };
}

export const labelEndpoints: Record<string, Endpoint<GmailCall>> = {
  'GET /labels': {
    units: 1,
    needs: ['fields'],
    reply: { labels: label },
    answer: ({ mailbox }) => ({ labels: mailbox.labels.all() }),
  },
  'GET /labels/{id}': {
    units: 1,
    reply: label,
    answer: ({ mailbox, params }) => withCounts(mailbox, mailbox.labels.find(params.id ?? '')),
  },
  'POST /labels': {
    units: 5,
    reply: label,
    // A copy, so that a later renaming, which changes the stored label in place, does not alter
    // this result.
    answer: ({ mailbox, body }) => ({ ...mailbox.labels.add(readForm(body, { name: isText }).name) }),
  },
  'PATCH /labels/{id}': {
    units: 5,
    reply: label,
    answer: ({ mailbox, params, body }) => ({
      ...mailbox.labels.rename(params.id ?? '', readForm(body, { name: isText }).name),
    }),
  },
  'DELETE /labels/{id}': {
    units: 5,
    // Without a `reply` the request ends with 204, and whatever `deleteLabel` returns is not sent.
    answer: ({ mailbox, params }) => mailbox.deleteLabel(params.id ?? ''),
  },
};
