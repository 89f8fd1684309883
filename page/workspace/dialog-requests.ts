import type { AccountGroup } from '../../shared/accounts/account-group.ts';
import type { Badge } from '../../shared/accounts/badge.ts';
import type { PublicDraft } from '../../shared/compose/draft.ts';
import type { FormattedMessage } from '../../shared/mail/document.ts';
import type { MailFolder } from '../../shared/mail/folder.ts';
import type { MessageRef, MessageSummary } from '../../shared/mail/message.ts';
import type { AttachmentRef } from '../../shared/mail/operations.ts';
import type { MailRule } from '../../shared/rules/mail-rule.ts';

export type SettingsTab = 'sync' | 'accounts' | 'calendars' | 'appearance';
export type ComposeAction = { message: FormattedMessage; mode: 'reply' | 'replyAll' | 'forward' };
type RuleDestination = { accountId: string; path: string; spam: boolean };
export type MoveDestination = { path?: string; label: string };

/** What the folder dialog is asked to do. */
export type FolderEditRequest = { accountId: string } & (
  | { kind: 'create'; parent?: MailFolder }
  | { kind: 'rename'; folder: MailFolder }
  | { kind: 'delete'; folder: MailFolder }
  | { kind: 'move'; folder: MailFolder; destinations: MoveDestination[] }
);

/** The full dialogs. Opening one replaces the one before it. */
type KeyedDialogs = {
  account: object;
  offline: object;
  scheduled: object;
  draftTransfer: object;
  calendar: { start?: string; notice?: string };
  workspaceConflict: object;
  /** Without messages: restore from a backup. */
  mailBackup: { messages?: MessageRef[] };
  mailReminder: {
    syncOwner: string;
    id: string;
    subject: string;
    message: MessageRef & { emailId?: string };
  };
  mailReminders: object;
  addressBook: object;
  compose: { draft?: PublicDraft; action?: ComposeAction };
  settings: { tab: SettingsTab; fromCalendar: boolean };
};

/** Dialogs that can stand over one of the full ones. */
type SideDialogs = {
  rules: { initialDestination?: RuleDestination; initialRule?: Partial<MailRule> };
  folder: FolderEditRequest;
  folderAppearance: { accountId: string; path: string; appearance: Badge; inheritedAppearance: Badge };
  group: { group?: AccountGroup };
  accountSettings: { accountId: string };
  externalImages: { accountId: string };
  notificationSettings: object;
  searchOptions: object;
  move: { messages: MessageSummary[] };
  attachmentPreview: { attachment: AttachmentRef; filename: string; owner: string | undefined };
};

export type DialogRequests = KeyedDialogs & SideDialogs;
export type DialogKey = keyof DialogRequests;

/** An open dialog. The id tells it from a later one of the same kind. */
export type OpenDialog = {
  [Key in DialogKey]: { id: number; key: Key; request: DialogRequests[Key] };
}[DialogKey];

const KEYED: ReadonlySet<DialogKey> = new Set<keyof KeyedDialogs>([
  'account',
  'offline',
  'scheduled',
  'draftTransfer',
  'calendar',
  'workspaceConflict',
  'mailBackup',
  'mailReminder',
  'mailReminders',
  'addressBook',
  'compose',
  'settings',
]);

export function isKeyedDialog(key: DialogKey): boolean {
  return KEYED.has(key);
}
