/*
 * Answers which changes a mailbox has seen since a given history id. The id and the types are
 * validated, the history supplies the later changes, and a page of them is returned as records. An
 * id outside the known range gives 404, whereas a text that is no id is malformed.
 */
import { MalformedRequest } from '../stand-ins/forms.ts';
import type { Endpoint } from './chapter.ts';
import type { Shape } from './field-mask.ts';
import type { GmailCall } from './gmail.ts';
import type { Change } from './gmail-history.ts';
import { GoogleRefusal } from './refusals.ts';

const entry: Shape = { message: { id: true, threadId: true }, labelIds: true };
const record: Shape = {
  id: true,
  messages: { id: true, threadId: true },
  messagesAdded: entry,
  messagesDeleted: entry,
  labelsAdded: entry,
  labelsRemoved: entry,
};
/** The values of `historyTypes` and the names in the reply. */
const kindNames = {
  messageAdded: 'messagesAdded',
  messageDeleted: 'messagesDeleted',
  labelAdded: 'labelsAdded',
  labelRemoved: 'labelsRemoved',
} as const;
type KindName = keyof typeof kindNames;

/** The changes since an earlier request. */
export const historyEndpoints: Record<string, Endpoint<GmailCall>> = {
  'GET /history': {
    units: 2,
    parameters: ['startHistoryId', 'pageToken', 'maxResults', 'historyTypes'],
    needs: ['startHistoryId', 'maxResults', 'fields'],
    reply: { history: record, historyId: true, nextPageToken: true },
    answer({ mailbox, pages, query }) {
      const start = query.get('startHistoryId') ?? '';
      // One to 20 digits without a leading zero, so `BigInt` below cannot throw.
      if (!/^[1-9]\d{0,19}$/.test(start)) throw new MalformedRequest(`startHistoryId is ${start}`);
      const types = query.getAll('historyTypes');
      if (!types.every((type) => Object.hasOwn(kindNames, type))) throw new MalformedRequest('historyTypes');
      const changes = mailbox.history.since(BigInt(start));
      // Only undefined is refused; an empty list means that nothing has changed and is a normal
      // answer.
      if (!changes) throw new GoogleRefusal(404, 'notFound', 'Requested entity was not found.');
      const kinds = types.map((type) => kindNames[type as KindName]);
      const items = kinds.length > 0 ? changes.filter(({ kind }) => kinds.includes(kind)) : changes;
      // Compares bigints, because the ids gain a digit: as text, "10000000000000000002" would come
      // before "9999999999999999995".
      const isAfter = (change: Change, last: Change) => change.id > last.id;
      const { page, nextPageToken } = pages.cut({ items, isAfter, query, defaultSize: 100, maxSize: 500 });
      // The newest id of the whole mailbox, not that of the last change on this page.
      const historyId = String(mailbox.history.current());
      return { history: page.map(recordOf), historyId, nextPageToken };
    },
  },
};

function recordOf({ id, kind, message, labelIds }: Change) {
  // `JSON.stringify` throws on a bigint, so the id is written as text. `kind` becomes the member's
  // name, such as `labelsAdded`.
  return { id: String(id), messages: [message], [kind]: [{ message, labelIds }] };
}
