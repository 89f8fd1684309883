import type { MessageRef } from '../mail/message.ts';
import type { ComposeDocument } from './compose-document.ts';
import type { MessageSignature } from './signature.ts';

export const MAX_SUBJECT_LENGTH = 998;
export const MAX_REFERENCES = 100;
export const MAX_ATTACHMENTS = 20;
/** The attachments of one letter together, written or read. */
export const MAX_ATTACHMENT_BYTES = 20 * 1024 * 1024;

/** What the user wrote. Recipients stay as typed until the message is sent. */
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
  /** Its content is gone: only the user can attach it again. */
  isLost?: true;
};

export type Departure = 'scheduled' | 'sending' | 'sent';

/** A draft as the page sees it. */
export type PublicDraft = DraftContent & {
  id: string;
  accountId: string;
  updatedAt: string;
  attachments: DraftAttachmentRef[];
  /** It is kept here until it has arrived on the sync service. */
  isOnItsWay?: true;
  /** The letter that this text was written on has left without it, or is about to. */
  departed?: Departure;
  /** The rest only for a draft that is kept on the sync service. */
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
  /** Absent: keep the stored attachments. */
  attachmentIds?: string[];
  forward?: { source: MessageRef; indices: number[] };
  shared?: boolean;
  revision?: number;
  copyFrom?: { id: string; revision: number };
};

export type SendMessageInput = Omit<DraftInput, 'id' | 'forward' | 'shared' | 'copyFrom'> & {
  draftId?: string;
  /** The user knows that the last sending may have succeeded, and wants another one. */
  isRepeated?: boolean;
};

export type DeliveryResult = {
  messageId: string;
  accepted: string[];
  rejected: string[];
  sentCopySaved: boolean;
  /** Something besides the delivery went wrong. The message is sent all the same. */
  warning?: string;
};

export type DraftRecoveryEntry = {
  id: string;
  accountId: string;
  subject: string;
  updatedAt: string;
  attachmentCount: number;
};
