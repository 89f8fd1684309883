import {
  type MailboxAppearance,
  normalizeMailboxAppearance,
} from '../../shared/accounts/mailbox-appearance.ts';
import { unlessRefused } from '../../shared/records.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { accountRefs } from './mailbox-scope.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    /** The names and looks of connected mailboxes that the user's devices share, by account id. */
    mailboxAppearance?: Record<string, MailboxAppearance>;
  }
}

export const storedMailboxAppearance = (profile: ProfileDocument, accountId: string): MailboxAppearance =>
  normalizeMailboxAppearance(profile.mailboxAppearance?.[accountId] ?? {});

/** The shared name and look by account id, while the user is signed in. Damaged entries are left out. */
export function mailboxAppearances(profile: ProfileDocument): Record<string, MailboxAppearance> {
  const { token, dataKeyLocked } = profile.sync ?? {};
  if (!token || dataKeyLocked) return {};
  return Object.fromEntries(
    [...accountRefs(profile).keys()].flatMap((accountId) => {
      const look = unlessRefused(() => storedMailboxAppearance(profile, accountId));
      return look && Object.keys(look).length > 0 ? [[accountId, look]] : [];
    }),
  );
}
