import type { MailAccount } from '../../shared/accounts/account.ts';
import { unsupportedOperation } from './live-mail.ts';

type TokenSource = { accessToken(account: MailAccount): Promise<string> };
type Dependencies = {
  /** Signs in Gmail and Yandex mailboxes of this computer. */
  mailOAuth: TokenSource;
  microsoftOAuth: TokenSource;
  /** The sync service lends tokens for the mailboxes it signs in to, and replaces one that was refused. */
  cloudMail?: { getAccessToken(account: MailAccount, refusedToken?: string): Promise<string> };
};

/** Where the token for an account's servers comes from. Never asked for inside a change of the profile. */
export function createMailAccessTokens({ mailOAuth, microsoftOAuth, cloudMail }: Dependencies) {
  return {
    async getAccessToken(account: MailAccount): Promise<string> {
      if (account.cloudConnection) {
        if (!cloudMail) throw unsupportedOperation();
        return cloudMail.getAccessToken(account);
      }
      return (account.provider === 'outlook' ? microsoftOAuth : mailOAuth).accessToken(account);
    },

    async rejectAccessToken(account: MailAccount, token: string): Promise<void> {
      if (account.cloudConnection) await cloudMail?.getAccessToken(account, token);
    },
  };
}
