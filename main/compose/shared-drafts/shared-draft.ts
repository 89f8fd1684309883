import type { DeliveryResult, DraftAttachmentRef, DraftContent } from '../../../shared/compose/draft.ts';
import { isRecord, type JsonRecord } from '../../../shared/records.ts';
import { sameJson } from '../../kit/input/json-document.ts';

type DraftState = 'draft' | 'scheduled' | 'sending' | 'sent' | 'uncertain' | 'deleted';
type DeliveryReceipt = { rejectedCount?: number; sentCopySaved?: boolean };

export type SharedDraftManifest = DraftContent & {
  attachments: DraftAttachmentRef[];
  /** Set if the draft began as a local one. */
  migrationId?: string;
  /** Written by other clients and ignored: letters are sent with the name of their mailbox. */
  displayName?: string;
};

export type SharedDraftRecord = {
  id: string;
  connectionId: string;
  /** Raised by one with each save. */
  revision: number;
  state: DraftState;
  updatedAt: number | string;
  /** Identifies this save of the draft. */
  writing?: string;
  /** The sending that ended in this state. */
  operationId?: string;
  receipt?: DeliveryReceipt | null;
  content?: SharedDraftManifest;
  /** True if the draft was sealed with another key. */
  isUnreadable?: true;
};

/** A job of the sync service to send a letter at its time. */
export type SharedDraftSchedule = {
  draftId: string;
  connectionId: string;
  operationId: string;
  revision: number;
  scheduleRevision?: number;
  sendAt: string;
  state: 'pending' | 'sending' | 'sent' | 'uncertain' | 'rejected' | 'cancelled';
  receipt?: DeliveryReceipt | null;
};

/** Returns the time of the last change. Without a valid one the draft gets the oldest possible time. */
export function writtenAt({ updatedAt }: SharedDraftRecord): string {
  const time = new Date(updatedAt);
  return (Number.isNaN(time.getTime()) ? new Date(0) : time).toISOString();
}

/** Returns the notes to a sent letter: refused recipients and a missing copy. */
export function receiptNotes(receipt: SharedDraftRecord['receipt']): string[] {
  const { rejectedCount, sentCopySaved } = receipt ?? {};
  return [
    ...(rejectedCount ? [`Отклонено получателей: ${rejectedCount}.`] : []),
    ...(sentCopySaved === false ? ['Сохранение копии в «Отправленных» не подтверждено.'] : []),
  ];
}

/** The members that the service may omit from its result. */
export const UNTOLD_DELIVERY = { messageId: '', accepted: [], rejected: [], sentCopySaved: false };

/** Returns the result for a letter that was sent earlier. Its receipt doesn't name the recipients. */
export function earlierDelivery(receipt: SharedDraftRecord['receipt']): DeliveryResult {
  return {
    ...UNTOLD_DELIVERY,
    sentCopySaved: receipt?.sentCopySaved === true,
    warning: ['Письмо отправлено.', ...receiptNotes(receipt)].join(' '),
  };
}

type SealedDraft = SharedDraftRecord & { ciphertext?: unknown; attachmentIds?: unknown };

const hasTexts = (value: unknown, ...names: string[]): value is JsonRecord =>
  isRecord(value) && names.every((name) => typeof value[name] === 'string');

export const isDraftRecord = (value: unknown): value is SealedDraft =>
  hasTexts(value, 'id', 'connectionId', 'state') && Number.isInteger(value.revision);

export const isSchedule = (value: unknown): value is SharedDraftSchedule =>
  hasTexts(value, 'draftId', 'connectionId', 'operationId', 'sendAt', 'state');

export function isManifestOf(value: unknown, attachmentIds: unknown): value is SharedDraftManifest {
  if (!isRecord(value) || !Array.isArray(value.attachments)) return false;
  const ids = value.attachments.map((attachment) => isRecord(attachment) && attachment.id);
  return sameJson(ids, attachmentIds);
}
