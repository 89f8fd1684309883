import {
  type MailboxAppearance,
  normalizeMailboxAppearance,
} from '../../shared/accounts/mailbox-appearance.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import type { SharedEntries } from './mailbox-scope.ts';
import { accountRefs, readSharedEntries } from './mailbox-scope.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    sharedMailboxAppearance?: SharedEntries<MailboxAppearance>;
  }
}

/** The shared look of a connected mailbox as it is stored for the signed-in user. */
export function storedMailboxAppearance(profile: ProfileDocument, connectionId: string): MailboxAppearance {
  const { entries } = readSharedEntries(profile.sharedMailboxAppearance, profile.sync?.userId);
  return normalizeMailboxAppearance(entries[connectionId] ?? {});
}

/** Account id to the look that all devices show. A damaged one is left out. */
export function mailboxAppearances(profile: ProfileDocument): Record<string, MailboxAppearance> {
  const { token, dataKeyLocked } = profile.sync ?? {};
  if (!token || dataKeyLocked) return {};
  return Object.fromEntries(
    [...accountRefs(profile)].flatMap(([accountId, connectionId]) => {
      try {
        const look = storedMailboxAppearance(profile, connectionId);
        return Object.keys(look).length > 0 ? [[accountId, look]] : [];
      } catch {
        return [];
      }
    }),
  );
}
