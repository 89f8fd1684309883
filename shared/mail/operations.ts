import type { Badge } from '../accounts/badge.ts';
import { operation } from '../bridge/operation.ts';
import type { FormattedMessage } from './document.ts';
import type { ExternalImagePreferences } from './external-images.ts';
import type { FlagChanges } from './flag-changes.ts';
import type { MailFolder } from './folder.ts';
import type { CursorListing, MailAction, MailActionResult, MailListQuery } from './listing.ts';
import type { MessageRef, MutationSummary, ThreadListing } from './message.ts';

export type AttachmentRef = MessageRef & { index: number };
export type AttachmentPreview = { data: string; contentType: string };
type MoveMessageInput = MessageRef & {
  action?: 'archive' | 'trash' | 'spam';
  destination?: string;
  summary?: MutationSummary;
};
/** `base` is the badge that the page last saw; only differences from it are changed. */
type FolderAppearanceInput = Badge & { accountId: string; path: string; base?: Badge };
export type ExternalImageInput = {
  accountId: string;
  sender: string;
  url: string;
  /** Set if the user allowed the pictures of this one message. */
  allowForMessage?: MessageRef;
};

export const mailOperations = {
  listMessages: operation<MailListQuery, CursorListing>(),
  batchMessages: operation<MailAction[], MailActionResult[]>(),
  readMessage: operation<MessageRef & { listedRead?: boolean }, FormattedMessage>(),
  listThread: operation<MessageRef, ThreadListing>(),
  updateMessage: operation<MessageRef & FlagChanges & { summary?: MutationSummary }, void>(),
  moveMessage: operation<MoveMessageInput, { ok: true; destination: string }>(),
  dismissMailMutationError: operation<void, void>(),

  listFolders: operation<string, MailFolder[]>(),
  getInboxUnreadCounts: operation<string[], Record<string, number | null>>(),
  createMailFolder: operation<{ accountId: string; parentPath?: string; name: string }, { path: string }>(),
  renameMailFolder: operation<{ accountId: string; path: string; name: string }, { path: string }>(),
  moveMailFolder: operation<{ accountId: string; path: string; parentPath?: string }, { path: string }>(),
  deleteMailFolder: operation<{ accountId: string; path: string }, void>(),
  setMailFolderAppearance: operation<FolderAppearanceInput, Badge>(),

  saveAttachment: operation<AttachmentRef, boolean>(),
  saveAttachmentsZip: operation<MessageRef & { indices: number[] }, boolean>(),
  getAttachmentPreview: operation<AttachmentRef, AttachmentPreview>(),

  getExternalImagePreferences: operation<string, ExternalImagePreferences>(),
  setExternalImagePreferences: operation<
    /** `base` is the policy that the page last saw. If the stored one has changed since, it is not overwritten. */
    ExternalImagePreferences & { accountId: string; base?: ExternalImagePreferences },
    ExternalImagePreferences
  >(),
  loadExternalMailImage: operation<ExternalImageInput, string | null>(),

  openExternal: operation<string, void>(),
};
