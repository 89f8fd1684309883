import type { AccountGroup } from '../../shared/accounts/account-group.ts';
import type { Badge } from '../../shared/accounts/badge.ts';
import type { PublicDraft } from '../../shared/compose/draft.ts';
import type { ShareableMailbox } from '../../shared/connected/operations.ts';
import type { FormattedMessage } from '../../shared/mail/document.ts';
import type { MailFolder } from '../../shared/mail/folder.ts';
import type { MessageRef, MessageSummary } from '../../shared/mail/message.ts';
import type { AttachmentRef } from '../../shared/mail/operations.ts';
import type { RuleDestination, RuleProposal } from '../model/rule-proposal.ts';

export type SettingsTab = 'sync' | 'accounts' | 'calendars' | 'appearance';
export type ComposeAction = { message: FormattedMessage; mode: 'reply' | 'replyAll' | 'forward' };
export type MoveDestination = { path?: string; label: string };

export type FolderEditRequest = { accountId: string } & (
  | { kind: 'create'; parent?: MailFolder }
  | { kind: 'rename'; folder: MailFolder }
  | { kind: 'delete'; folder: MailFolder }
  | { kind: 'move'; folder: MailFolder; destinations: MoveDestination[] }
);

type DialogKind<Request extends object> = { isFull: boolean; request?: Request };

/** A full dialog replaces an open full dialog. */
const full = <Request extends object = object>(): DialogKind<Request> => ({ isFull: true });
/** A side dialog can stand over a full one. */
const side = <Request extends object = object>(): DialogKind<Request> => ({ isFull: false });

/** The request of each dialog. The dialogs themselves are in `app/dialogs.tsx`. */
const DIALOG_KINDS = {
  account: full(),
  accountSettings: side<{ accountId: string }>(),
  addressBook: full(),
  attachmentPreview: side<{ attachment: AttachmentRef; filename: string; owner: string | undefined }>(),
  calendar: full<{ initialStart?: string; initialNotice?: string }>(),
  compose: full<{ draft?: PublicDraft; action?: ComposeAction }>(),
  draftTransfer: full(),
  externalImages: side<{ accountId: string }>(),
  folder: side<FolderEditRequest>(),
  folderAppearance: side<{
    accountId: string;
    path: string;
    appearance: Badge;
    inheritedAppearance: Badge;
  }>(),
  group: side<{ group?: AccountGroup }>(),
  /** Without messages, the dialog restores letters from a backup. */
  mailBackup: full<{ messages?: MessageRef[] }>(),
  mailReminder: full<{
    syncOwner: string;
    id: string;
    subject: string;
    message: MessageRef & { emailId?: string };
  }>(),
  mailReminders: full(),
  move: side<{ messages: MessageSummary[] }>(),
  notificationSettings: side(),
  offline: full(),
  rules: side<{ initialDestination?: RuleDestination; initialRule?: RuleProposal }>(),
  scheduled: full(),
  searchOptions: side(),
  senderName: side<{ accountId: string }>(),
  /** With a month, closing the settings returns to the calendar at that month. */
  settings: full<{ tab: SettingsTab; calendarMonth?: string }>(),
  /** The owner is part of the request, because another person may sign in while the dialog is open. */
  shareMailboxes: side<{ mailboxes: ShareableMailbox[]; syncOwner: string; syncEmail: string }>(),
  workspaceConflict: full(),
};

export type DialogKey = keyof typeof DIALOG_KINDS;
export type DialogRequests = {
  [Key in DialogKey]: NonNullable<(typeof DIALOG_KINDS)[Key]['request']>;
};

/** The id distinguishes an open dialog from a later one of the same kind. */
export type OpenDialog = {
  [Key in DialogKey]: { id: number; key: Key; request: DialogRequests[Key] };
}[DialogKey];

export function isFullDialog(key: DialogKey): boolean {
  return DIALOG_KINDS[key].isFull;
}
