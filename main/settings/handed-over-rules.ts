import type { ProfileDocument } from '../profile/profile-document.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    /**
     * Mailboxes whose rules the sync service applies: account id to connection id. The id is empty if the rules are back on this
     * computer, because the mailbox was disconnected or they didn't fit on the service.
     */
    mailRulesCloudAccounts?: Record<string, string>;
  }
}

/** Whether the sync service applies the mailbox's rules. Local copies of its rules are then hidden and unused. */
export function isHandedOver(
  { accounts, mailRulesCloudAccounts }: ProfileDocument,
  accountId: string,
): boolean {
  const connection = accounts.find(({ id }) => id === accountId)?.cloudConnection;
  return connection !== undefined && mailRulesCloudAccounts?.[accountId] === connection.id;
}
