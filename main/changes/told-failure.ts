import type { ProfileDocument } from '../profile/profile-document.ts';

/** Adds changes that came to nothing to those that the user has yet to read of. The reason of the last ones is shown. */
export function tellFailure(profile: ProfileDocument, accountId: string, error: string, count = 1): void {
  const { count: earlier = 0 } = profile.mailMutationFailure ?? {};
  profile.mailMutationFailure = { accountId, count: earlier + count, error };
}
