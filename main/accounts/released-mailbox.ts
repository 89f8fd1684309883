import type { MailAccount } from '../../shared/accounts/account.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { assertAvailableMailbox, replaceAccount } from './stored-account.ts';

/** Nobody opens this mailbox here any more: it was disconnected, or the user of its sync service has signed out. */
export function isReleased({ cloudConnection }: MailAccount, { sync }: ProfileDocument): boolean {
  if (!cloudConnection) return false;
  const isSignedIn = Boolean(sync?.token) && sync?.userId === cloudConnection.ownerId;
  return cloudConnection.status === 'disconnected' || !isSignedIn;
}

/** The released account that a mailbox takes the place of when it is added with a sign-in of this computer. */
export function releasedAccount(profile: ProfileDocument, email: unknown): MailAccount | undefined {
  const address = typeof email === 'string' ? email.trim().toLowerCase() : '';
  return profile.accounts.find(
    (account) => account.email.toLowerCase() === address && isReleased(account, profile),
  );
}

type Named = { email?: unknown; displayName?: unknown };

/** The page names a new mailbox after its address when nobody has typed a name. A released one keeps what it was called. */
export function chosenName({ email, displayName }: Named, released: MailAccount | undefined): unknown {
  const isTyped = displayName !== String(email).trim().split('@')[0];
  return (isTyped && displayName) || released?.displayName || displayName;
}

/** Takes what waits to be done in a mailbox over to the account that has its place now. */
export type CarryMailbox = (profile: ProfileDocument, before: MailAccount, after: MailAccount) => void;

/** Stores an account that was added. In the place of a released one it keeps the drafts and letters under its id. */
export function storeNewAccount(
  profile: ProfileDocument,
  account: MailAccount,
  { carryMailbox, taken }: { carryMailbox: CarryMailbox; taken?: string },
): void {
  const before = profile.accounts.find(({ id }) => id === account.id);
  const isTaken = before && !isReleased(before, profile);
  assertAvailableMailbox(profile, isTaken ? { ...account, id: '' } : account, taken);
  if (!before) {
    profile.accounts.push(account);
    return;
  }
  replaceAccount(profile, account);
  carryMailbox(profile, before, account);
}
