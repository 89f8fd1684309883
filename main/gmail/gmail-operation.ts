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

/** The mailbox, access and message numbers of one operation. */
export type GmailOperation = {
  account: MailAccount;
  ask: AskGmail;
  numbers: MailboxNumbers;
};
export type BeginOperation = (account: MailAccount, access?: GmailAccess) => Promise<GmailOperation>;

export type OperationDependencies = GmailClientDependencies & {
  secrets: SecretStore;
  indexFile: string;
};

/** Creates the parts that all operations share. They are opened by the first operation. */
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

    /** Checks that the token belongs to this mailbox and that the index of message numbers can be opened. */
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
