import type { AttachmentInfo, MailAddress, MessageSummary } from '../../shared/mail/message.ts';
import { isFolderPath, isUid } from '../../shared/mail/message.ts';
import { isRecord, type JsonRecord } from '../../shared/records.ts';
import { invalidResponse } from './cloud-mail-errors.ts';

/**
 * The service formats mail for many clients, and one odd letter must not take the list away that it stands in: what a
 * row needs is there in every letter, or the letter is left out.
 */
export function checkedReply(operation: string, result: unknown): unknown {
  switch (operation) {
    case 'listFolders':
      return listOf(result)
        .filter((folder) => isRecord(folder) && isFolderPath(folder.path))
        .map(namedFolder);
    case 'archiveList':
      return listOf(result).flatMap(checkedSummary);
    case 'listMessages':
    case 'listThread':
    case 'inboxNotificationPage':
      return checkedPage(result);
    case 'listAcrossFolders':
      return {
        ...recordOf(result),
        pages: listOf(recordOf(result).pages).filter(isRecord).map(checkedFolder),
      };
    case 'readMessage':
      return checkedLetter(recordOf(result));
    default:
      return result;
  }
}

function listOf(value: unknown): unknown[] {
  if (!Array.isArray(value)) throw invalidResponse();
  return value;
}

function recordOf(value: unknown): JsonRecord {
  if (!isRecord(value)) throw invalidResponse();
  return value;
}

const bytes = (value: unknown) => (Number.isSafeInteger(value) ? Number(value) : 0);
const text = (value: unknown) => (typeof value === 'string' ? value : '');
const texts = (value: unknown) =>
  Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : [];

const namedFolder = (folder: unknown) => {
  const record = recordOf(folder);
  return { ...record, name: text(record.name) || record.path };
};

function checkedPage(value: unknown): JsonRecord {
  const page = recordOf(value);
  return { ...page, messages: listOf(page.messages).flatMap(checkedSummary) };
}

const checkedFolder = (folder: JsonRecord): JsonRecord =>
  folder.page === undefined ? folder : { ...folder, page: checkedPage(folder.page) };

function address(value: unknown): MailAddress {
  const { name, address: mailbox } = isRecord(value) ? value : {};
  return { name: text(name), address: text(mailbox) };
}
const addresses = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord).map(address) : []);

function checkedSummary(value: unknown): MessageSummary[] {
  if (!isRecord(value) || !isUid(value.uid) || !isFolderPath(value.folder)) return [];
  const { date, size, references, inReplyTo } = value;
  return [
    {
      ...(value as MessageSummary),
      from: address(value.from),
      to: addresses(value.to),
      cc: addresses(value.cc),
      subject: text(value.subject),
      preview: text(value.preview),
      messageId: text(value.messageId),
      date: Number.isNaN(Date.parse(text(date))) ? new Date(0).toISOString() : text(date),
      read: value.read === true,
      starred: value.starred === true,
      hasAttachments: value.hasAttachments === true,
      size: bytes(size),
      ...(references !== undefined && { references: texts(references) }),
      ...(inReplyTo !== undefined && { inReplyTo: text(inReplyTo) }),
    },
  ];
}

function checkedLetter(letter: JsonRecord): JsonRecord {
  const [summary] = checkedSummary(letter);
  if (!summary) throw invalidResponse();
  const { attachments, replyTo, references, inReplyTo, document } = letter;
  return {
    ...summary,
    document: Array.isArray(document) ? document : undefined,
    text: text(letter.text),
    replyTo: addresses(replyTo),
    references: texts(references),
    inReplyTo: text(inReplyTo),
    attachments: (Array.isArray(attachments) ? attachments : []).flatMap(checkedAttachment),
  };
}

function checkedAttachment(file: unknown): AttachmentInfo[] {
  const { index, filename, contentType, size } = isRecord(file) ? file : {};
  if (!Number.isSafeInteger(index) || typeof filename !== 'string') return [];
  return [{ index: Number(index), filename, contentType: text(contentType), size: bytes(size) }];
}
