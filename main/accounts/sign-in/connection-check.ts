import type { MailAccount, PublicMailAccount } from '../../../shared/accounts/account.ts';

/** Signs in to a mailbox to find out whether its data are right. */
export type ConnectionCheck = {
  testConnection(
    account: MailAccount,
    accessToken?: string,
    signal?: AbortSignal,
  ): Promise<{ ok: true; account?: PublicMailAccount }>;
};
