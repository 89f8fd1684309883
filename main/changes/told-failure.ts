import type { ProfileDocument } from '../profile/profile-document.ts';

/** Adds failed changes to the message shown to the user. It gives the reason of the latest failure. */
export function tellFailure(profile: ProfileDocument, accountId: string, error: string, count = 1): void {
  const { count: earlier = 0 } = profile.mailMutationFailure ?? {};
  profile.mailMutationFailure = { accountId, count: earlier + count, error };
}
