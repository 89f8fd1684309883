import type { MailAccount } from '../../shared/accounts/account.ts';
import type { JsonRecord } from '../../shared/records.ts';
import type { KeptBaselines } from '../sync/baselines.ts';
import type { WrittenCopy } from '../sync/planned-run.ts';
import type { PendingRules } from '../sync/shared-rules/rule-scopes.ts';
import type {
  SharedSettingsRecord,
  UnansweredWrites,
} from '../sync/shared-settings/shared-settings-record.ts';
import type { SyncSession } from '../sync/sync-session.ts';

/**
 * The one document of a profile. Each feature adds its own members to it, beside what reads and changes them. It comes from
 * a file that an older or newer version may have written: every reader normalises its own part, and members that nobody
 * here knows are kept as they are.
 */
export interface ProfileDocument {
  accounts: MailAccount[];
  /** Mailboxes whose rules the sync service has taken over: account id to connection id. */
  mailRulesCloudAccounts?: Record<string, string>;
  /** A change of rules here and on the sync service that is not settled yet. */
  mailRulesPending?: PendingRules;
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
}

/** For whoever treats all members alike, known or not. */
export const membersOf = (profile: ProfileDocument) => profile as object as JsonRecord;

/** How every service reads and changes the profile. `profile-store.ts` does it. */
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
