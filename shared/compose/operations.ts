import { operation } from '../bridge/operation.ts';
import type { ComposePreferences } from './compose-preferences.ts';
import type {
  DeliveryResult,
  DraftAttachmentRef,
  DraftInput,
  DraftRecoveryEntry,
  PublicDraft,
  SendMessageInput,
} from './draft.ts';
import type { ScheduledMailItem, ScheduledMailView } from './scheduled-mail.ts';
import type { RevisedSignatureSettings } from './signature.ts';

export type DraftImportAction = 'import' | 'replace' | 'copy';
export type DraftImportItem = {
  id: string;
  subject: string;
  accountEmail: string;
  updatedAt: string;
  attachmentCount: number;
  status: 'unavailable' | 'protected' | 'conflict' | 'new';
  localSubject?: string;
  localUpdatedAt?: string;
};
export type DraftImportPreview = { token: string; items: DraftImportItem[] };

export const composeOperations = {
  saveDraft: operation<DraftInput, PublicDraft>(),
  deleteDraft: operation<string | { id: string; revision: number; operationId?: string }, void>(),
  getSharedDraft: operation<string, PublicDraft | undefined>(),
  listDraftRecovery: operation<void, DraftRecoveryEntry[]>(),
  restoreDraftRecovery: operation<string, void>(),
  sendMessage: operation<SendMessageInput, DeliveryResult>(),
  selectAttachments: operation<void, DraftAttachmentRef[]>(),
  releaseAttachments: operation<string[], void>(),
  getComposePreferences: operation<string, ComposePreferences>(),
  saveComposePreferences: operation<ComposePreferences, ComposePreferences>(),
  clearRecipientHistory: operation<string, ComposePreferences>(),
  getSignatureSettings: operation<void, RevisedSignatureSettings>(),
  saveSignatureSettings: operation<RevisedSignatureSettings, RevisedSignatureSettings>(),
  exportDraftArchive: operation<{ draftIds: string[]; passphrase: string }, boolean>(),
  previewDraftImport: operation<{ passphrase: string }, DraftImportPreview | null>(),
  applyDraftImport: operation<
    { token: string; choices: { id: string; action: DraftImportAction }[] },
    { count: number; replaced: number; copies: number }
  >(),
  discardDraftImport: operation<string, void>(),
  scheduleDraft: operation<
    { id: string; sendAt: string; revision?: number; isRepeated?: boolean },
    ScheduledMailItem | undefined
  >(),
  listScheduledMail: operation<void, ScheduledMailView[]>(),
  cancelScheduledMail: operation<
    | string
    | { draftId: string; operationId: string; revision: number; scheduleRevision?: number | undefined },
    void
  >(),
  rescheduleScheduledMail: operation<
    { draftId: string; sendAt: string; scheduleRevision: number; operationId?: string; revision?: number },
    void
  >(),
};
