import type { MailAccount } from '../../shared/accounts/account.ts';
import type { SecretStore } from '../shell/desktop-shell.ts';
import {
  type AskGmail,
  createGmailClient,
  type GmailAccess,
  type GmailClientDependencies,
} from './gmail-client.ts';
import { gmailError } from './gmail-errors.ts';
import type { MailboxNumbers } from './identity-index.ts';
import { createLastingIndex } from './lasting-index.ts';

/** What one operation on a mailbox works with. */
export type GmailOperation = {
  account: MailAccount;
  ask: AskGmail;
  numbers: MailboxNumbers;
};
export type BeginOperation = (account: MailAccount, access?: GmailAccess) => Promise<GmailOperation>;

export type OperationDependencies = GmailClientDependencies & {
  secrets: SecretStore;
  /** Where the numbers of messages are kept. */
  indexFile: string;
};

/** Opens what all operations share, at the first of them. */
export function createGmailOperations({ secrets, indexFile, ...dependencies }: OperationDependencies) {
  const client = createGmailClient(dependencies);
  const { numbersOf, ensureOpen, close } = createLastingIndex(indexFile, secrets);

  return {
    noteAccessFailure: client.noteAccessFailure,
    numbersOf,
    close,

    async begin(account: MailAccount, access?: GmailAccess): Promise<GmailOperation> {
      const ask = await client.open(account, access);
      return { account, ask, numbers: await numbersOf(account) };
    },

    /** Makes sure that the token is for this mailbox, and that its mail can be numbered on this computer. */
    async testConnection(
      account: MailAccount,
      accessToken?: string,
      signal?: AbortSignal,
    ): Promise<{ ok: true }> {
      const ask = await client.open(account, { accessToken, signal });
      const { emailAddress } = await ask('/profile', { query: { fields: 'emailAddress' } });
      const isSame =
        typeof emailAddress === 'string' && emailAddress.toLowerCase() === account.email.toLowerCase();
      if (!isSame) {
        throw gmailError('Gmail подтвердил доступ к другому ящику.', 'GMAIL_API_ACCOUNT_MISMATCH');
      }
      await ensureOpen();
      return { ok: true };
    },
  };
}
