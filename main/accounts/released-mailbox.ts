import type { MailAccount } from '../../shared/accounts/account.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { assertAvailableMailbox, replaceAccount } from './stored-account.ts';

/** Whether the mailbox can no longer be opened here: it was disconnected, or its user has signed out of the sync service. */
export function isReleased({ cloudConnection }: MailAccount, { sync }: ProfileDocument): boolean {
  if (!cloudConnection) return false;
  const isSignedIn = Boolean(sync?.token) && sync?.userId === cloudConnection.ownerId;
  return cloudConnection.status === 'disconnected' || !isSignedIn;
}

/** The released account that is replaced when its mailbox is added again with a sign-in on this computer. */
export function releasedAccount(profile: ProfileDocument, email: unknown): MailAccount | undefined {
  const address = typeof email === 'string' ? email.trim().toLowerCase() : '';
  return profile.accounts.find(
    (account) => account.email.toLowerCase() === address && isReleased(account, profile),
  );
}

type Named = { email?: unknown; displayName?: unknown };

/**
 * The page sends part of the address as the name if the user has typed none. Then a released account's former name is kept.
 */
export function chosenName({ email, displayName }: Named, released: MailAccount | undefined): unknown {
  const isTyped = displayName !== String(email).trim().split('@')[0];
  return (isTyped && displayName) || released?.displayName || displayName;
}

/** Moves pending work of a mailbox from the old account to its replacement. */
export type CarryMailbox = (profile: ProfileDocument, before: MailAccount, after: MailAccount) => void;

/** Stores a new account. If it replaces a released one it keeps the id, and with it the drafts and letters. */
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
