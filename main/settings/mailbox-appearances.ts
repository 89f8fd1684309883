import {
  type MailboxAppearance,
  normalizeMailboxAppearance,
} from '../../shared/accounts/mailbox-appearance.ts';
import { unlessRefused } from '../../shared/records.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import type { SharedEntries } from './mailbox-scope.ts';
import { accountRefs, readSharedEntries } from './mailbox-scope.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    sharedMailboxAppearance?: SharedEntries<MailboxAppearance>;
  }
}

/** The name and look of a connected mailbox that the signed-in user's devices share. */
export function storedMailboxAppearance(profile: ProfileDocument, connectionId: string): MailboxAppearance {
  const { entries } = readSharedEntries(profile.sharedMailboxAppearance, profile.sync?.userId);
  return normalizeMailboxAppearance(entries[connectionId] ?? {});
}

/** The shared name and look by account id. Damaged entries are left out. */
export function mailboxAppearances(profile: ProfileDocument): Record<string, MailboxAppearance> {
  const { token, dataKeyLocked } = profile.sync ?? {};
  if (!token || dataKeyLocked) return {};
  return Object.fromEntries(
    [...accountRefs(profile)].flatMap(([accountId, connectionId]) => {
      const look = unlessRefused(() => storedMailboxAppearance(profile, connectionId));
      return look && Object.keys(look).length > 0 ? [[accountId, look]] : [];
    }),
  );
}
