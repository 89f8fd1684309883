import type { MessageRef } from '../mail/message.ts';
import type { ComposeDocument } from './compose-document.ts';
import type { MessageSignature } from './signature.ts';

export const MAX_SUBJECT_LENGTH = 998;
export const MAX_REFERENCES = 100;
export const MAX_ATTACHMENTS = 20;
/** The maximum size of all attachments of one letter together, for writing and reading. */
export const MAX_ATTACHMENT_BYTES = 20 * 1024 * 1024;

/** The user's input. Recipients stay as typed until the message is sent. */
export type DraftContent = {
  to: string;
  cc: string;
  bcc: string;
  subject: string;
  text: string;
  bodyDocument?: ComposeDocument;
  mailSignature?: MessageSignature;
  inReplyTo?: string;
  references?: string[];
};

export type DraftAttachmentRef = {
  id: string;
  filename: string;
  size: number;
  /** Set if the file's content is lost; the user must attach it again. */
  isLost?: true;
};

/** A draft as the page sees it. */
export type PublicDraft = DraftContent & {
  id: string;
  accountId: string;
  updatedAt: string;
  attachments: DraftAttachmentRef[];
  /** The draft is kept on this computer until it has reached the sync service. */
  isOnItsWay?: true;
  /** The following members are set only for a draft kept on the sync service. */
  shared?: true;
  revision?: number;
  sharedScheduled?: true;
  sharedSending?: true;
  deliveryUnknown?: true;
  sendOperationId?: string;
};

export type DraftInput = Omit<DraftContent, 'text' | 'cc' | 'bcc'> & {
  id?: string;
  accountId: string;
  cc?: string;
  bcc?: string;
  text?: string;
  /** If missing, the stored attachments are kept. */
  attachmentIds?: string[];
  forward?: { source: MessageRef; indices: number[] };
  shared?: boolean;
  revision?: number;
  copyFrom?: { id: string; revision: number };
};

export type SendMessageInput = Omit<DraftInput, 'id' | 'forward' | 'shared' | 'copyFrom'> & {
  draftId?: string;
  /** Set if the user was warned that the letter may already have been delivered, and sends it again. */
  isRepeated?: boolean;
};

export type DeliveryResult = {
  messageId: string;
  accepted: string[];
  rejected: string[];
  sentCopySaved: boolean;
  /** A problem apart from the delivery itself. The message was sent. */
  warning?: string;
};

export type DraftRecoveryEntry = {
  id: string;
  accountId: string;
  subject: string;
  updatedAt: string;
  attachmentCount: number;
};
