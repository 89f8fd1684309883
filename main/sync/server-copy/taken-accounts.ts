import { randomUUID } from 'node:crypto';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import { withLookOf, withoutAccountGrant } from '../../accounts/mail-account.ts';
import type { CarryMailbox } from '../../accounts/released-mailbox.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { emailOf } from './accounts-plan.ts';

/** Stores incoming accounts. Letters and queued changes stay with a mailbox whose sign-in or server changes. */
export function takeAccounts(
  profile: ProfileDocument,
  taken: readonly MailAccount[],
  carryMailbox: CarryMailbox,
): void {
  const before = profile.accounts;
  profile.accounts = mergeLocalAccounts(before, taken);
  for (const former of before) {
    const now = profile.accounts.find(({ id }) => id === former.id);
    if (now && !now.cloudConnection && !sameJson(now, former)) carryMailbox(profile, former, now);
  }
}

export function mergeLocalAccounts(
  localAccounts: readonly MailAccount[],
  taken: readonly MailAccount[],
): MailAccount[] {
  const incoming = new Map(taken.map((account) => [emailOf(account), account]));
  const merged = localAccounts.map((account) => {
    const pulled = incoming.get(emailOf(account));
    incoming.delete(emailOf(account));
    return pulled ? preserveLocalOAuthGrant({ ...pulled, id: account.id }, account) : account;
  });
  return [...merged, ...[...incoming.values()].map((account) => ({ ...account, id: randomUUID() }))];
}

/** Returns the incoming account as it is stored here, with this computer's own sign-in if that still fits. */
export function preserveLocalOAuthGrant(incoming: MailAccount, local: MailAccount | undefined): MailAccount {
  const hasSameAddress = local !== undefined && emailOf(local) === emailOf(incoming);
  const isSameKind = hasSameAddress && local.provider === incoming.provider;
  // Browser sign-ins don't travel, so taking the incoming account would replace a working password by nothing.
  const losesSignIn = isSameKind && Boolean(local?.password && incoming.oauth);
  // The connection for all devices has ended, and another computer has since set a password.
  if (local?.cloudConnection?.status === 'disconnected' && hasSameAddress && incoming.password)
    return incoming;
  if (local?.cloudConnection || (local && losesSignIn)) {
    return isSameKind ? withLookOf(local, incoming) : local;
  }
  if (!local?.oauth || !incoming.oauth || !isSameKind) return incoming;
  const isSameSignIn = sameJson(incoming.oauth, withoutAccountGrant(local).oauth);
  return isSameSignIn ? { ...incoming, oauth: local.oauth } : incoming;
}
