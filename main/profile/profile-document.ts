import type { MailAccount } from '../../shared/accounts/account.ts';
import type { JsonRecord } from '../../shared/records.ts';

/**
 * The one document of a profile. Each feature adds its own members to it, beside what reads and changes them. It comes from
 * a file that an older or newer version may have written: every reader normalises its own part, and members that nobody
 * here knows are kept as they are.
 */
export interface ProfileDocument {
  accounts: MailAccount[];
}

/** The document as plain members, known and unknown ones alike. */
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
