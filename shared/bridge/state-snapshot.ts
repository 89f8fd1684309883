import type { PublicMailAccount } from '../accounts/account.ts';
import type { AccountGroup } from '../accounts/account-group.ts';
import type { MailboxAppearance } from '../accounts/mailbox-appearance.ts';
import type { AppearancePreferences } from '../appearance/appearance.ts';
import type { PublicDraft } from '../compose/draft.ts';
import type { ScheduledMailView } from '../compose/scheduled-mail.ts';
import type { CloudMailCapabilities } from '../connected/capabilities.ts';
import type { ExternalImagePreferences } from '../mail/external-images.ts';
import type { FolderAppearances } from '../mail/folder.ts';
import type { SavedSearch } from '../search/saved-search.ts';
import type { SyncPublicState } from '../sync/public-state.ts';

/** The queued changes that have not reached their server yet, and the last one that was refused. */
export type MailMutationStatus = {
  pending: number;
  /** The accounts with pending changes. */
  waitingAccounts?: string[];
  failed: number;
  accountId?: string;
  error?: string;
};

/** Everything that the page knows about accounts and settings. Maps are keyed by account id. */
export type StateSnapshot = {
  accounts: PublicMailAccount[];
  drafts: PublicDraft[];
  sync: SyncPublicState;
  version: string;
  sharedDraftError?: string;
  workspaceSyncError?: string;
  workspaceConflict?: true;
  /** The names of the conflicting settings, for the user. */
  workspaceConflictSettings?: string[];
  mailMutations: MailMutationStatus;
  stagingSyncOrigin?: string;
  /** Set if this build has no sync service: features that need one are hidden. */
  withoutSyncService?: true;
  /** Tells the user what to install if no mailbox can be connected, because this computer has no keyring. */
  keyringAdvice?: string;
  mailConnections: CloudMailCapabilities;
  /** Mailboxes that the sync service has begun to sign in to by itself, instead of this computer. */
  reroutedMailboxes?: string[];
  /** Set if reminders can be kept on this computer. */
  localMailReminders?: true;
  appearance?: AppearancePreferences;
  mailboxAppearance: Record<string, MailboxAppearance>;
  senderDisplayNames: Record<string, string>;
  offlineReading: boolean;
  scheduledMail: ScheduledMailView[];
  savedSearches: SavedSearch[];
  accountGroups: AccountGroup[];
  railFavoriteAccounts?: string[];
  externalImagePreferences: Record<string, ExternalImagePreferences>;
  folderAppearances: FolderAppearances;
};
