import type { MailAccount } from '../../shared/accounts/account.ts';
import { isFolderPath, isUid, isUidValidity } from '../../shared/mail/message.ts';
import { isRecord, type JsonRecord } from '../../shared/records.ts';
import { safeFilename } from '../mail/letter/safe-filename.ts';
import { invalidResponse } from './cloud-mail-errors.ts';
import { receivedLetter, receivedSummary } from './received-letters.ts';
import { flag, listOf, members, recordOf, text, texts, wholeNumber } from './reply-values.ts';

type Receive = (result: unknown, accountId: string) => unknown;

/**
 * Converts the service's replies to the format of the program's own mail servers. Invalid parts are dropped where possible,
 * so that one bad letter doesn't break a list and one bad answer doesn't block the queued changes behind it.
 */
const REPLIES: Readonly<Record<string, Receive>> = {
  listFolders: (result) => listOf(result).flatMap(folder),
  getInboxUnreadCount: (result) => wholeNumber(result) ?? null,
  listMessages: page,
  listAcrossFolders: (result, accountId) => {
    const { pages, inboxUnread } = recordOf(result);
    return {
      pages: listOf(pages).flatMap((entry) => folderPage(entry, accountId)),
      inboxUnread: wholeNumber(inboxUnread) ?? null,
    };
  },
  listThread: (result, accountId) => {
    const { messages, partial } = recordOf(result);
    return { messages: summaries(messages, accountId), partial: partial === true };
  },
  inboxNotificationPage: (result, accountId) => {
    const { messages, position, head } = recordOf(result);
    return {
      messages: summaries(messages, accountId),
      position: required(inboxPosition(position)),
      head: required(inboxPosition(head)),
    };
  },
  readMessage: (result, accountId) => required(receivedLetter(result, accountId)),
  readAttachment: attachment,
  readAttachments: (result) => listOf(result).map(attachment),
  sendMessage: (result) => ({
    messageId: '',
    accepted: [],
    rejected: [],
    sentCopySaved: false,
    ...members(result, {
      messageId: text,
      accepted: texts,
      rejected: texts,
      sentCopySaved: flag,
      warning: text,
    }),
  }),
  updateFlags: change,
  batchMessages: change,
  createMailFolder: change,
  renameMailFolder: change,
  moveMailFolder: change,
  deleteMailFolder: change,
  archiveSnapshot: (result) => {
    const { uidValidity, headUid } = recordOf(result);
    return { uidValidity: required(validity(uidValidity)), headUid: required(wholeNumber(headUid)) };
  },
  archiveBounds: (result) => {
    const { first, last } = recordOf(result);
    return { first: required(wholeNumber(first)), last: required(wholeNumber(last)) };
  },
  // The archive deletes letters that are missing from these lists, so an invalid entry makes the whole list fail.
  archiveList: (result, accountId) =>
    listOf(result).map((letter) => ({
      flags: [],
      references: [],
      inReplyTo: '',
      ...required(receivedSummary(letter, accountId)),
    })),
  archiveFlags: (result) =>
    listOf(result).map((letter) => {
      const { uid, flags, read, starred } = recordOf(letter);
      return {
        uid: required(uidOf(uid)),
        flags: texts(flags),
        read: read === true,
        starred: starred === true,
      };
    }),
  archiveNearest: (result) => required(wholeNumber(result)),
};

export function checkedReply({ id }: Pick<MailAccount, 'id'>, operation: string, result: unknown): unknown {
  return Object.hasOwn(REPLIES, operation) ? REPLIES[operation]?.(result, id) : result;
}

function required<Value>(value: Value | undefined): Value {
  if (value === undefined) throw invalidResponse();
  return value;
}

const path = (value: unknown) => (isFolderPath(value) ? value : undefined);
const uidOf = (value: unknown) => (isUid(value) ? value : undefined);
const validity = (value: unknown) => (isUidValidity(value) ? value : undefined);
const uids = (value: unknown) => (Array.isArray(value) ? value.filter(isUid) : undefined);

function folder(value: unknown): JsonRecord[] {
  if (!isRecord(value) || !isFolderPath(value.path)) return [];
  const { name, specialUse } = value;
  const more = members(value, {
    delimiter: text,
    parentPath: text,
    protected: flag,
    canCreateChild: flag,
    selectable: flag,
    total: wholeNumber,
    unread: wholeNumber,
  });
  return [
    { ...more, path: value.path, name: text(name) || value.path, specialUse: text(specialUse) || null },
  ];
}

const summaries = (value: unknown, accountId: string) =>
  listOf(value).flatMap((letter) => receivedSummary(letter, accountId) ?? []);

function page(value: unknown, accountId: string): JsonRecord {
  const { messages, next, observed, inboxUnread } = recordOf(value);
  return {
    ...members(value, { reset: flag }),
    messages: summaries(messages, accountId),
    inboxUnread: wholeNumber(inboxUnread) ?? null,
    ...(next !== undefined && { next: position(next) }),
    ...(Array.isArray(observed) && { observed: observed.flatMap((seen) => observedLetter(seen, accountId)) }),
  };
}

function folderPage(value: unknown, accountId: string): JsonRecord[] {
  if (!isRecord(value) || !isFolderPath(value.path)) return [];
  return [
    {
      path: value.path,
      ...(value.position !== undefined && { position: position(value.position) }),
      ...(value.page !== undefined && { page: page(value.page, accountId) }),
      ...(value.error !== undefined && { error: value.error }),
    },
  ];
}

/**
 * The position where a list continues. An invalid one is an error, because the rest of the folder would silently be missing.
 */
function position(value: unknown): JsonRecord | null {
  if (value === null) return null;
  const { beforeUid, uidValidity } = recordOf(value);
  return {
    ...members(value, { beforeDate: text, pageToken: text }),
    beforeUid: required(wholeNumber(beforeUid)),
    uidValidity: text(uidValidity),
  };
}

function inboxPosition(value: unknown) {
  const { uid, uidValidity } = isRecord(value) ? value : {};
  const known = { uid: wholeNumber(uid), uidValidity: validity(uidValidity) };
  return known.uid === undefined || known.uidValidity === undefined ? undefined : known;
}

function observedLetter(value: unknown, accountId: string): JsonRecord[] {
  const { folder, uid, uidValidity, missing, read, starred } = isRecord(value) ? value : {};
  if (!isFolderPath(folder) || !isUid(uid) || !isUidValidity(uidValidity)) return [];
  const state = missing === true ? { missing } : { read: read === true, starred: starred === true };
  return [{ accountId, folder, uid, uidValidity, ...state }];
}

function attachment(value: unknown): JsonRecord {
  const { filename, contentType, size, contentBase64 } = recordOf(value);
  if (typeof contentBase64 !== 'string') throw invalidResponse();
  return {
    filename: safeFilename(text(filename)),
    contentType: text(contentType),
    size: wholeNumber(size) ?? 0,
    contentBase64,
  };
}

/** The change has already been made, so invalid members of the answer are ignored instead of failing. */
function change(value: unknown): JsonRecord {
  return members(value, {
    ok: flag,
    applied: uids,
    missing: uids,
    moved: flag,
    destination: path,
    undo: (moves) => (Array.isArray(moves) ? moves.flatMap(movedLetter) : undefined),
    path,
    previousPath: path,
    renamedPaths: (pairs) => (Array.isArray(pairs) && pairs.every(isRename) ? pairs : undefined),
    delimiter: text,
  });
}

function movedLetter(value: unknown): JsonRecord[] {
  const { sourceUid, uid, folder, uidValidity, destination } = isRecord(value) ? value : {};
  const isPlace = isUid(sourceUid) && isUid(uid) && isFolderPath(folder) && isUidValidity(uidValidity);
  return isPlace ? [{ sourceUid, uid, folder, uidValidity, destination: path(destination) }] : [];
}

const isRename = (pair: unknown) => Array.isArray(pair) && pair.length === 2 && pair.every(isFolderPath);
