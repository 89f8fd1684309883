import { liveConnection } from '../../shared/accounts/account.ts';
import type { MailRule } from '../../shared/rules/mail-rule.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    /** The mailboxes whose rules have been compared with those of the sync service: account id to connection id. */
    mailRulesCloudAccounts?: Record<string, string>;
    /** The rules that the service had for them when this computer last looked. */
    mailRulesAtService?: MailRule[];
  }
}

/** Whether new rules of the mailbox go to the sync service. */
export function isHandedOver(
  { accounts, mailRulesCloudAccounts }: ProfileDocument,
  accountId: string,
): boolean {
  const connection = liveConnection(accounts.find(({ id }) => id === accountId));
  return connection !== undefined && mailRulesCloudAccounts?.[accountId] === connection.id;
}

/**
 * Returns the ids of the rules that the sync service applies. Those stored here are copies, unused until their mailbox is
 * disconnected. This computer applies all others, also one that has just arrived with another mailbox.
 */
export function handedOverRules(profile: ProfileDocument): Set<string> {
  const { mailRules = [], mailRulesAtService = [] } = profile;
  const served = mailRulesAtService.filter(
    ({ id, accountId }) =>
      isHandedOver(profile, accountId) &&
      !mailRules.some((rule) => rule?.id === id && rule.accountId !== accountId),
  );
  return new Set(served.map(({ id }) => id));
}
