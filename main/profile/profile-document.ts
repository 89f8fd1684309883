import type { MailAccount } from '../../shared/accounts/account.ts';
import type { JsonRecord } from '../../shared/records.ts';

/**
 * The document of a profile. Each feature declares its own members where it reads and changes them. The file may come
 * from an older or newer version, so each reader normalises its part, and unknown members are kept.
 */
export interface ProfileDocument {
  accounts: MailAccount[];
}

/** The document as plain members, known and unknown ones alike. */
export const membersOf = (profile: ProfileDocument) => profile as object as JsonRecord;

/** The access of services to the profile, implemented in `profile-store.ts`. */
export type ProfileStore = {
  /** The stored document. It must not be changed in place. */
  load(): Promise<ProfileDocument>;
  /**
   * Queued behind earlier writes. `change` edits a copy, which becomes the document once it is stored. A change must
   * not call `mutate` or wait for the network, so refresh tokens before.
   */
  mutate<Result>(
    change: (profile: ProfileDocument) => Result | Promise<Result>,
    onFailure?: () => void | Promise<void>,
  ): Promise<Result>;
};
