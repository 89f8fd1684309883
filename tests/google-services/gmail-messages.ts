/*
 * Answers the Gmail requests that list, read and relabel letters and conversations. Each endpoint
 * declares its cost, parameters and reply shape beside the function that answers it. Answers take
 * stored letters from the mailbox of the call and turn them into resources, parsing the source
 * only when the format asks for more than ids and labels. Changes go through the mailbox, which
 * also writes the history, and are answered with the labels as they are afterwards.
 */
import { MalformedRequest, readForm } from '../stand-ins/forms.ts';
import type { Call, Endpoint } from './chapter.ts';
import type { Shape } from './field-mask.ts';
import type { GmailCall } from './gmail.ts';
import { letterBytes, readLetter, snippetOf } from './gmail-letter.ts';
import { type GmailMailbox, type GmailMessage, isOlder } from './gmail-mailbox.ts';
import { searchCondition } from './gmail-search.ts';
import { GoogleRefusal } from './refusals.ts';

const part: Shape = {
  partId: true,
  mimeType: true,
  filename: true,
  headers: { name: true, value: true },
  body: { size: true, attachmentId: true, data: true },
  // A getter, because parts nest to any depth and `part` can't be read while its own initializer
  // is still running.
  get parts() {
    return part;
  },
};
const message: Shape = {
  id: true,
  threadId: true,
  labelIds: true,
  snippet: true,
  historyId: true,
  internalDate: true,
  payload: part,
  sizeEstimate: true,
  raw: true,
};

const formats = ['full', 'minimal', 'raw'] as const;

function messageResource(stored: GmailMessage, format: (typeof formats)[number]) {
  const { id, threadId, labelIds, source } = stored;
  // Returns before the source is parsed, so label changes and minimal reads stay cheap even for
  // large letters.
  if (format === 'minimal') return { id, threadId, labelIds };
  const bytes = letterBytes(source);
  const letter = readLetter(source);
  // `historyId` must become a string, since JSON can't represent a bigint.
  return {
    id,
    threadId,
    labelIds,
    snippet: snippetOf(letter),
    historyId: String(stored.historyId),
    internalDate: String(stored.internalDate),
    sizeEstimate: bytes.length,
    ...(format === 'raw' ? { raw: bytes.toString('base64url') } : { payload: letter }),
  };
}

/**
 * A missing format means "full". Any other value, even an empty one, must equal a known name
 * exactly.
 */
function formatOf({ query }: Call) {
  const format = formats.find((known) => known === (query.get('format') ?? 'full'));
  if (!format) throw new MalformedRequest(`format is ${query.get('format')}`);
  return format;
}

const isLabelList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.length <= 100 && value.every((id) => typeof id === 'string');

/**
 * Label ids are checked before the search starts. A letter must carry all of them and also match
 * `q`; letters in SPAM or TRASH are left out unless `includeSpamTrash` is exactly "true".
 */
function listed(mailbox: GmailMailbox, query: URLSearchParams): GmailMessage[] {
  const labelIds = query.getAll('labelIds');
  for (const id of labelIds) mailbox.labels.require(id);
  const withTrash = query.get('includeSpamTrash') === 'true';
  const isFound = searchCondition(query.get('q') ?? '');
  return mailbox.newestFirst().filter((message) => {
    const { labelIds: has } = message;
    const isHidden = !withTrash && (has.includes('SPAM') || has.includes('TRASH'));
    return !isHidden && labelIds.every((id) => has.includes(id)) && isFound(message);
  });
}

/**
 * Returns a record with a single route, to be spread into the endpoints. The letter is looked up
 * before `change` runs, so an unknown id is refused before the body is read. The resource is built
 * afterwards because `change` alters the stored letter in place.
 */
function changed(name: string, change: (call: Call & GmailCall, message: GmailMessage) => void) {
  const endpoint: Endpoint<GmailCall> = {
    units: 5,
    needs: ['fields'],
    reply: message,
    answer(call) {
      const stored = call.mailbox.message(call.params.id ?? '');
      change(call, stored);
      return messageResource(stored, 'minimal');
    },
  };
  return { [`POST /messages/{id}/${name}`]: endpoint };
}

/** Listing, reading and labelling letters and whole conversations. */
export const messageEndpoints: Record<string, Endpoint<GmailCall>> = {
  'GET /messages': {
    units: 5,
    parameters: ['maxResults', 'labelIds', 'q', 'includeSpamTrash', 'pageToken'],
    needs: ['maxResults', 'fields'],
    reply: { messages: message, nextPageToken: true, resultSizeEstimate: true },
    answer({ mailbox, pages, query }) {
      const items = listed(mailbox, query);
      // The list runs from new to old, so a letter comes after another exactly when it is older.
      const isAfter = isOlder;
      const { page, nextPageToken } = pages.cut({ items, isAfter, query, defaultSize: 100, maxSize: 100 });
      const messages = page.map(({ id, threadId }) => ({ id, threadId }));
      // The estimate counts all matches, not those on this page: 250 matches give 250 on each
      // page.
      return { messages, nextPageToken, resultSizeEstimate: items.length };
    },
  },

  'GET /messages/{id}': {
    units: 5,
    parameters: ['format'],
    needs: ['format', 'fields'],
    reply: message,
    answer: (call) => messageResource(call.mailbox.message(call.params.id ?? ''), formatOf(call)),
  },

  ...changed('modify', ({ mailbox, body }, message) => {
    const lists = readForm(body, {}, { addLabelIds: isLabelList, removeLabelIds: isLabelList });
    const { addLabelIds: add = [], removeLabelIds: remove = [] } = lists;
    // All checks come before the change, so a refused request leaves labels and history untouched.
    if (add.length + remove.length === 0) throw new MalformedRequest('no label is added or removed');
    if (add.some((id) => remove.includes(id))) throw new MalformedRequest('a label is added and removed');
    mailbox.requireGivenByHand([...add, ...remove]);
    mailbox.changeLabels(message, add, remove);
  }),
  // All other labels stay, even INBOX.
  ...changed('trash', ({ mailbox }, message) => mailbox.changeLabels(message, ['TRASH'])),
  ...changed('untrash', ({ mailbox }, message) => mailbox.changeLabels(message, [], ['TRASH'])),

  'GET /threads/{id}': {
    units: 10,
    parameters: ['format'],
    needs: ['format', 'fields'],
    reply: { id: true, historyId: true, messages: message },
    answer(call) {
      const { mailbox, params } = call;
      const messages = mailbox.thread(params.id ?? '');
      // A thread is ordered oldest first, so this is its newest letter. An empty thread and an
      // unknown one are the same here: both have no last letter and give 404.
      const last = messages.at(-1);
      if (!last) throw new GoogleRefusal(404, 'notFound', 'Requested entity was not found.');
      const format = formatOf(call);
      if (format === 'raw') throw new MalformedRequest('a thread has no raw form');
      const { threadId: id, historyId } = last;
      const resources = messages.map((stored) => messageResource(stored, format));
      return { id, historyId: String(historyId), messages: resources };
    },
  },
};
