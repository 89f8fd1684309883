/*
 * Rebuilds letters and list rows from service replies whose form isn't known. `receivedLetter`
 * first makes the summary and then adds text, document and attachments, so both give the same list
 * members apart from the reply references. Members that aren't named here are dropped, and
 * unusable optional ones are left out or get a plain default. A letter that can't be placed by uid
 * and folder gives undefined.
 */
import type { MailDocumentNode } from '../../shared/mail/document.ts';
import {
  type AttachmentInfo,
  isFolderPath,
  isUid,
  isUidValidity,
  type MailAddress,
  type MessageSummary,
} from '../../shared/mail/message.ts';
import { isRecord, type JsonRecord } from '../../shared/records.ts';
import { MAX_LETTER_TEXT, MAX_SUBJECT } from '../mail/access/mail-limits.ts';
import { shownPerson, shownText } from '../mail/letter/letter-header.ts';
import { safeFilename } from '../mail/letter/safe-filename.ts';
import { listedMessageId } from '../mail/list/listed-message-id.ts';
import { flag, members, recordOf, text, texts, wholeNumber } from './reply-values.ts';

/**
 * Members that aren't strings reach `shownPerson` as empty strings.
 */
function address(value: unknown): MailAddress {
  const { name, address: mailbox } = isRecord(value) ? value : {};
  return shownPerson(text(name), text(mailbox));
}
const addresses = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord).map(address) : []);

/** A summary with every member that a list row needs. Undefined if the letter can't be identified. */
export function receivedSummary(value: unknown, accountId: string): MessageSummary | undefined {
  const { uid, folder, uidValidity, date, ...letter } = isRecord(value) ? value : {};
  // `uidValidity` may be absent, but a present and invalid one rejects the whole letter.
  const isPlaced = uidValidity === undefined || isUidValidity(uidValidity);
  if (!isUid(uid) || !isFolderPath(folder) || !isPlaced) return undefined;
  // The id is computed from account, folder and uid, so an id in the reply has no effect. A date
  // that can't be parsed becomes the start of 1970, while a valid one keeps its spelling. A
  // missing or negative size becomes 0.
  return {
    ...members(letter, {
      emailId: text,
      folderRole: text,
      folderName: text,
      references: texts,
      inReplyTo: text,
      searchSnippet: text,
      arrivalAt: wholeNumber,
      threadCount: wholeNumber,
      threadCountPartial: flag,
      flags: texts,
    }),
    id: listedMessageId(accountId, folder, uid),
    accountId,
    folder,
    uid,
    ...(uidValidity !== undefined && { uidValidity }),
    from: address(letter.from),
    to: addresses(letter.to),
    cc: addresses(letter.cc),
    subject: shownText(text(letter.subject).slice(0, MAX_SUBJECT)),
    preview: text(letter.preview),
    messageId: text(letter.messageId),
    date: Number.isNaN(Date.parse(text(date))) ? new Date(0).toISOString() : text(date),
    read: letter.read === true,
    starred: letter.starred === true,
    hasAttachments: letter.hasAttachments === true,
    size: wholeNumber(letter.size) ?? 0,
  };
}

export function receivedLetter(value: unknown, accountId: string): JsonRecord | undefined {
  const summary = receivedSummary(value, accountId);
  if (!summary) return undefined;
  // Can't throw here, because a summary exists only for a record.
  const letter = recordOf(value);
  const { attachments, document, documentAppearance } = letter;
  // These members come after the summary and replace its `references` and `inReplyTo`, which are
  // always present here. The document's nodes go through an arrow function because `flatMap` also
  // passes the index, which `documentNode` would take for the level: the node at index 201 would
  // be dropped as too deep.
  return {
    ...summary,
    ...(Array.isArray(document) && { document: document.flatMap((node) => documentNode(node)) }),
    ...(isRecord(documentAppearance) && {
      documentAppearance: members(documentAppearance, { html: attributes, body: attributes, styles: texts }),
    }),
    text: text(letter.text).slice(0, MAX_LETTER_TEXT),
    replyTo: addresses(letter.replyTo).filter(({ address }) => address !== ''),
    references: texts(letter.references),
    inReplyTo: text(letter.inReplyTo),
    attachments: (Array.isArray(attachments) ? attachments : []).flatMap(attachmentInfo),
  };
}

/**
 * Returns a list of one or none, so that `flatMap` drops files without a whole-number index or a
 * filename. Other faults only cost the member its value.
 */
function attachmentInfo(file: unknown): AttachmentInfo[] {
  const { index, filename, contentType, size } = isRecord(file) ? file : {};
  if (!Number.isSafeInteger(index) || typeof filename !== 'string') return [];
  return [
    {
      index: Number(index),
      filename: safeFilename(filename),
      contentType: text(contentType),
      size: wholeNumber(size) ?? 0,
    },
  ];
}

/**
 * Keeps string values only; anything but a record gives an empty object.
 */
const attributes = (value: unknown) =>
  Object.fromEntries(
    Object.entries(isRecord(value) ? value : {}).filter(
      (entry): entry is [string, string] => typeof entry[1] === 'string',
    ),
  );

/** Far deeper than any real letter. Deeper nesting could overflow the stack. */
const DEEPEST_LEVEL = 200;

/** Checks the form of one node of the letter's text. The page decides which elements and addresses are safe. */
function documentNode(value: unknown, level = 0): MailDocumentNode[] {
  // The top level is 0, so levels 0 to 200 are kept and a node at 201 disappears with all its
  // children.
  if (level > DEEPEST_LEVEL) return [];
  if (typeof value === 'string') return [value];
  if (!isRecord(value)) return [];
  const { tag, link, image, remoteImage, children, span, alt } = value;
  const look = value.attributes === undefined ? {} : { attributes: attributes(value.attributes) };
  // The order decides if a node has several kinds: a remote image comes before an image, then a
  // link, then a tag. Images return before their children are read.
  if (typeof remoteImage === 'string') return [{ remoteImage, alt: text(alt), ...look }];
  if (typeof image === 'string') return [{ image, alt: text(alt), ...look }];
  const inner = (Array.isArray(children) ? children : []).flatMap((node) => documentNode(node, level + 1));
  if (typeof link === 'string') return [{ link, children: inner, ...look }];
  // A record without a usable tag dissolves into its children: { children: ["a", "b"] } becomes
  // "a" and "b" in the parent.
  if (typeof tag !== 'string') return inner;
  return [{ tag, children: inner, ...look, ...(Number.isSafeInteger(span) && { span: Number(span) }) }];
}
