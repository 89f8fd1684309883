import type { MailAccount } from '../../shared/accounts/account.ts';
import { withLookOf } from '../accounts/mail-account.ts';
import type { ProfileDocument, ProfileStore } from '../profile/profile-document.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    /** By account id, for as long as the connection can be undone. */
    formerSignIns?: Record<string, FormerSignIn>;
  }
}

/** How this computer signed in to a mailbox until the sync service took that over, which nobody here had asked for. */
type FormerSignIn = { account: MailAccount; isTold?: true };

export function keepFormerSignIn(profile: ProfileDocument, account: MailAccount): void {
  profile.formerSignIns = { ...profile.formerSignIns, [account.id]: { account } };
}

/** The account as it was, with what the user has called it since. It is kept no longer. */
export function takeFormerSignIn(profile: ProfileDocument, now: MailAccount): MailAccount | undefined {
  const { [now.id]: former, ...others } = profile.formerSignIns ?? {};
  if (!former) return undefined;
  profile.formerSignIns = others;
  return withLookOf(former.account, now);
}

/** The addresses of such mailboxes that the user is to be told of. After a restart they are not named again. */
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
