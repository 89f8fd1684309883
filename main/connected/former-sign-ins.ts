import type { MailAccount } from '../../shared/accounts/account.ts';
import { withLookOf } from '../accounts/mail-account.ts';
import type { ProfileDocument, ProfileStore } from '../profile/profile-document.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    /** By account id. Kept as long as the connection can be undone. */
    formerSignIns?: Record<string, FormerSignIn>;
  }
}

/** The local sign-in that the sync service has replaced without the user asking for it here. */
type FormerSignIn = { account: MailAccount; isTold?: true };

export function keepFormerSignIn(profile: ProfileDocument, account: MailAccount): void {
  profile.formerSignIns = { ...profile.formerSignIns, [account.id]: { account } };
}

/** Removes the former sign-in from the profile and returns its account with the present name and look. */
export function takeFormerSignIn(profile: ProfileDocument, now: MailAccount): MailAccount | undefined {
  const { [now.id]: former, ...others } = profile.formerSignIns ?? {};
  if (!former) return undefined;
  profile.formerSignIns = others;
  return withLookOf(former.account, now);
}

/** Returns the addresses of these mailboxes for a notice to the user. After a restart they are not reported again. */
export function createReroutingNews({ mutate }: Pick<ProfileStore, 'mutate'>) {
  const named = new Set<string>();
  return ({ formerSignIns = {} }: ProfileDocument): string[] => {
    const fresh = Object.entries(formerSignIns).filter(([id, { isTold }]) => !isTold && !named.has(id));
    for (const [id] of fresh) named.add(id);
    if (fresh.length > 0) {
      const note = mutate((profile) => {
        for (const [id] of fresh) Object.assign(profile.formerSignIns?.[id] ?? {}, { isTold: true });
      });
      note.catch(() => {});
    }
    return Object.entries(formerSignIns).flatMap(([id, { account }]) =>
      named.has(id) ? [account.email] : [],
    );
  };
}
