import type { ProfileDocument } from '../profile/profile-document.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    /** Mailboxes whose rules the sync service has taken over: account id to connection id. */
    mailRulesCloudAccounts?: Record<string, string>;
  }
}

/** Whether the sync service applies the mailbox's rules. What is stored of them here then rests, out of sight. */
export function isHandedOver(
  { accounts, mailRulesCloudAccounts }: ProfileDocument,
  accountId: string,
): boolean {
  const connection = accounts.find(({ id }) => id === accountId)?.cloudConnection;
  return connection !== undefined && mailRulesCloudAccounts?.[accountId] === connection.id;
}
