import type { MailAccount } from '../../shared/accounts/account.ts';
import type { AccountGroup } from '../../shared/accounts/account-group.ts';
import type { Badge } from '../../shared/accounts/badge.ts';
import type { MailboxAppearance } from '../../shared/accounts/mailbox-appearance.ts';
import type { AppearancePreferences } from '../../shared/appearance/appearance.ts';
import type { ComposePreferences } from '../../shared/compose/compose-preferences.ts';
import type { ScheduledMailItem } from '../../shared/compose/scheduled-mail.ts';
import type { SignatureSettings } from '../../shared/compose/signature.ts';
import type { ExternalImagePreferences } from '../../shared/mail/external-images.ts';
import type { FolderAppearances } from '../../shared/mail/folder.ts';
import type { NotificationPreferences } from '../../shared/notices/notification-preferences.ts';
import type { MailRule } from '../../shared/rules/mail-rule.ts';
import type { SavedSearch } from '../../shared/search/saved-search.ts';
import type { CarriedCopy } from '../archive/carried-copies.ts';
import type { MailFolderCatalog, MailMutationFailure, MailMutationJob } from '../changes/mail-mutation.ts';
import type { LeftCopy, StoredDraft } from '../compose/drafts/stored-draft.ts';
import type { UnfiledCopy } from '../compose/sending/sent-copies.ts';
import type { FormerSignIn } from '../connected/former-sign-ins.ts';
import type { FollowedReminder } from '../reminders/followed-reminders.ts';
import type { StoredReminder } from '../reminders/stored-reminder.ts';
import type { SharedEntries } from '../settings/mailbox-scope.ts';
import type { PortableAppearance } from '../settings/portable-appearance.ts';
import type { KeptBaselines } from '../sync/kept-baselines.ts';
import type { WrittenCopy } from '../sync/planned-run.ts';
import type { PendingRules } from '../sync/shared-rules/rule-scopes.ts';
import type {
  SharedSettingsRecord,
  UnansweredWrites,
} from '../sync/shared-settings/shared-settings-record.ts';
import type { SyncSession } from '../sync/sync-session.ts';

/**
 * The one document of a profile. It comes from a file that an older or newer version may have written: every
 * reader normalises its own part, and keys that nobody here knows are kept as they are.
 */
export type ProfileDocument = {
  accounts: MailAccount[];
  accountGroups?: AccountGroup[];
  railFavoriteAccounts?: string[];
  appearance?: AppearancePreferences;
  folderAppearances?: FolderAppearances;
  externalImagePreferences?: Record<string, ExternalImagePreferences>;
  /** What the devices of one sync user share; each belongs to the user it names. */
  sharedPortableAppearance?: PortableAppearance;
  sharedMailboxAppearance?: SharedEntries<MailboxAppearance>;
  sharedSenderDisplayNames?: SharedEntries<string>;
  sharedFolderAppearances?: SharedEntries<Record<string, Badge>>;
  sharedExternalImagePreferences?: SharedEntries<ExternalImagePreferences>;
  savedSearches?: SavedSearch[];
  notificationPreferences?: NotificationPreferences;
  mailRules?: MailRule[];
  /** Account id to a mark that changes with the account's rules. */
  mailRuleRevisions?: Record<string, string>;
  /** Mailboxes whose rules the sync service has taken over: account id to connection id. */
  mailRulesCloudAccounts?: Record<string, string>;
  /** A change of rules here and on the sync service that is not settled yet. */
  mailRulesPending?: PendingRules;
  localMailReminders?: StoredReminder[];
  /** The sync service's reminders that this computer has announced, by the hash of the user id. */
  notifiedCloudMailReminders?: Record<string, string[]>;
  /** The letters of the sync service's reminders, by the reminder's id. */
  followedReminders?: Record<string, FollowedReminder>;
  /** The last version of the program that was told of. */
  notifiedReleaseVersion?: string;
  /** The last announcement that was shown, by the hash of the sync account's address. */
  announcementCursors?: Record<string, number>;
  /** Queued changes, oldest first. */
  mailMutations?: MailMutationJob[];
  mailMutationFailure?: MailMutationFailure;
  /** The last provisional UID that was handed out. */
  mailMutationUid?: number;
  mailFolderCatalogs?: Record<string, MailFolderCatalog>;
  /** The draft saved last stands first. */
  drafts?: StoredDraft[];
  /** Drafts that were set aside instead of being lost. */
  draftRecovery?: StoredDraft[];
  /** Of letters that were sent or deleted here, to be removed from the sync service. */
  leftCopies?: LeftCopy[];
  /** Base64 of the pictures in draft signatures, by their hash. */
  draftSignatureImages?: Record<string, string>;
  /** Base64 of the key that the draft attachments are encrypted with. */
  draftAttachmentKey?: string;
  /** Sent letters whose copy the server has yet to take, oldest first. */
  unfiledCopies?: UnfiledCopy[];
  composePreferences?: ComposePreferences[];
  configuredComposeAccounts?: string[];
  mailSignatures?: SignatureSettings;
  scheduledMail?: ScheduledMailItem[];
  sync?: SyncSession;
  syncBaselines?: KeptBaselines;
  /** Copies on the sync service that may have arrived without an answer, the newest last. */
  syncCopiesWritten?: WrittenCopy[];
  /** The seals of the copies that this computer has agreed with, the newest last. */
  syncCopiesSeen?: string[];
  /** What this computer and the document on the sync service last agreed on. */
  workspaceSync?: SharedSettingsRecord;
  sharedSettingsUnanswered?: UnansweredWrites;
  /** The sync service and the sync user that this profile belongs to. */
  syncProfileOrigin?: string;
  syncProfileOwner?: string;
  /** The addresses that have signed in here without telling the service their password. */
  syncKnownAddresses?: string[];
  /** Whole profiles of the other sync users of this computer. */
  savedSyncProfiles?: Record<string, ProfileDocument>;
  /** By account id, for as long as the connection can be undone. */
  formerSignIns?: Record<string, FormerSignIn>;
  /** By account id. */
  carriedCopies?: Record<string, CarriedCopy>;
  mailArchivePaused?: boolean;
  /** Removed accounts whose copies on this computer are still to be deleted, oldest first. */
  archivePendingRemovals?: string[];
  offlineReading?: boolean;
  [key: string]: unknown;
};

/** How every service reads and changes the profile. */
export type ProfileStore = {
  /** The committed document. Nobody changes it in place. */
  load(): Promise<ProfileDocument>;
  /**
   * Queued behind every earlier write. `change` edits a copy; when it is stored it becomes the document. A change
   * never calls `mutate` itself and waits for no network: refresh a token before entering the queue.
   */
  mutate<Result>(
    change: (profile: ProfileDocument) => Result | Promise<Result>,
    onFailure?: () => void | Promise<void>,
  ): Promise<Result>;
};
