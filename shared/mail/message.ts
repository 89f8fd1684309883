import { isLine, matches } from '../text.ts';

export type MailAddress = { name: string; address: string };

/** Identifies a message. A UID is only valid with its UIDVALIDITY, so both are kept together. */
export type MessageRef = {
  accountId: string;
  folder: string;
  uid: number;
  /** Decimal text; "0" while a move is queued and the real position is not yet known. */
  uidValidity?: string;
  methodEpoch?: number;
};

/** The UIDVALIDITY of a message whose move is still queued. */
export const PROVISIONAL = '0';
export const MAX_UID = 4_294_967_295;

export function isUid(value: unknown): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value >= 1 && value <= MAX_UID;
}

/** Returns whether a value is a UIDVALIDITY from a server. A message without a known position has "0" instead. */
export function isUidValidity(value: unknown): value is string {
  return matches(value, /^[1-9]\d{0,19}$/);
}

/** Accepts any folder path that a server may have. `validPath` is for folders that the user creates or marks. */
export function isFolderPath(value: unknown): value is string {
  return isLine(value, 512) && value !== '';
}

/** Identifies a message of a known account. */
export type MessagePlace = Omit<MessageRef, 'accountId'>;

/** Returns only the members that identify the message. */
export function messagePlace(ref: MessagePlace): MessagePlace {
  const { folder, uid, uidValidity, methodEpoch } = ref;
  return {
    folder,
    uid,
    ...(uidValidity !== undefined && { uidValidity }),
    ...(methodEpoch !== undefined && { methodEpoch }),
  };
}

/** One listed message. */
export type MessageSummary = MessageRef & {
  id: string;
  from: MailAddress;
  to: MailAddress[];
  cc: MailAddress[];
  subject: string;
  /** ISO 8601 in UTC. */
  date: string;
  messageId: string;
  preview: string;
  read: boolean;
  starred: boolean;
  hasAttachments: boolean;
  size: number;
  emailId?: string;
  folderRole?: string;
  folderName?: string;
  references?: string[];
  inReplyTo?: string;
  searchSnippet?: string;
  arrivalAt?: number;
  /** The scope in which the message was listed, if that is not its own folder. */
  scopePath?: string;
  threadCount?: number;
  threadCountPartial?: boolean;
};

/** The part of a summary that is stored with a queued change, so that lists can show the message in its new folder. */
export type MutationSummary = Pick<
  MessageSummary,
  'subject' | 'from' | 'to' | 'date' | 'preview' | 'read' | 'starred' | 'hasAttachments'
> &
  Partial<Pick<MessageSummary, 'emailId' | 'messageId'>>;

export type AttachmentInfo = { index: number; filename: string; contentType: string; size: number };
export type EncodedAttachment = {
  filename: string;
  contentType: string;
  size: number;
  contentBase64: string;
};

/** New information from a listing about a message that was listed earlier. */
export type ObservedMessage = Required<Pick<MessageRef, 'accountId' | 'folder' | 'uid' | 'uidValidity'>> &
  (
    | { read: boolean; starred: boolean; missing?: undefined }
    | { missing: true; read?: undefined; starred?: undefined }
  );

export type ThreadListing = { messages: MessageSummary[]; partial: boolean };
