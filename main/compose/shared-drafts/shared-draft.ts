import type { DeliveryResult, DraftAttachmentRef, DraftContent } from '../../../shared/compose/draft.ts';
import { isRecord } from '../../../shared/records.ts';
import { sameJson } from '../../kit/json-document.ts';

type DraftState = 'draft' | 'scheduled' | 'sending' | 'sent' | 'uncertain' | 'deleted';
type DeliveryReceipt = { rejectedCount?: number; sentCopySaved?: boolean };

/** What is sealed: a draft as its writer left it. */
export type SharedDraftManifest = DraftContent & {
  attachments: DraftAttachmentRef[];
  /** The draft was moved here from the drafts of one computer. */
  migrationId?: string;
  /** Other clients write it; a letter is sent under the name of its mailbox. */
  displayName?: string;
};

/** A draft that the sync service keeps for all devices, opened. */
export type SharedDraftRecord = {
  id: string;
  connectionId: string;
  /** Each save raises it by one, nothing else does. */
  revision: number;
  state: DraftState;
  updatedAt: number | string;
  /** Tells this writing of the draft from every other one. */
  writing?: string;
  /** Of the send that ended in this state. */
  operationId?: string;
  receipt?: DeliveryReceipt | null;
  content?: SharedDraftManifest;
  /** It was sealed with another key. */
  isUnreadable?: true;
};

/** A letter that the sync service sends at its time. */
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

/** A draft is shown also when the service doesn't say how old it is. */
export function writtenAt({ updatedAt }: SharedDraftRecord): string {
  const time = new Date(updatedAt);
  return (Number.isNaN(time.getTime()) ? new Date(0) : time).toISOString();
}

/** What a receipt has to say besides that the letter has left. */
export function receiptNotes(receipt: SharedDraftRecord['receipt']): string[] {
  const { rejectedCount, sentCopySaved } = receipt ?? {};
  return [
    ...(rejectedCount ? [`Отклонено получателей: ${rejectedCount}.`] : []),
    ...(sentCopySaved === false ? ['Сохранение копии в «Отправленных» не подтверждено.'] : []),
  ];
}

/** What the service may leave out of its answer. */
export const UNTOLD_DELIVERY = { messageId: '', accepted: [], rejected: [], sentCopySaved: false };

/** Of a letter that has left: its receipt names no recipients. */
export function earlierDelivery(receipt: SharedDraftRecord['receipt']): DeliveryResult {
  return {
    ...UNTOLD_DELIVERY,
    sentCopySaved: receipt?.sentCopySaved === true,
    warning: ['Письмо отправлено.', ...receiptNotes(receipt)].join(' '),
  };
}

/** A draft as the service answers it. */
type SealedDraft = SharedDraftRecord & { ciphertext?: unknown; attachmentIds?: unknown };

export function isDraftRecord(value: unknown): value is SealedDraft {
  if (!isRecord(value)) return false;
  const { id, connectionId, state, revision } = value;
  return [id, connectionId, state].every((text) => typeof text === 'string') && Number.isInteger(revision);
}

export function isManifestOf(value: unknown, attachmentIds: unknown): value is SharedDraftManifest {
  if (!isRecord(value) || !Array.isArray(value.attachments)) return false;
  const ids = value.attachments.map((attachment) => isRecord(attachment) && attachment.id);
  return sameJson(ids, attachmentIds);
}

export function isSchedule(value: unknown): value is SharedDraftSchedule {
  if (!isRecord(value)) return false;
  const { draftId, connectionId, operationId, sendAt, state } = value;
  return [draftId, connectionId, operationId, sendAt, state].every((text) => typeof text === 'string');
}
