import type { MailAccount } from '../../shared/accounts/account.ts';
import type { SecretStore } from '../shell/desktop-shell.ts';
import {
  type AskGmail,
  createGmailClient,
  type GmailAccess,
  type GmailClientDependencies,
} from './gmail-client.ts';
import { gmailError } from './gmail-errors.ts';
import { type IdentityIndex, type MailboxNumbers, openIdentityIndex } from './identity-index.ts';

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
  let index: Promise<IdentityIndex> | undefined;

  /** An index that could not be opened is tried again. */
  function openIndex(): Promise<IdentityIndex> {
    index ??= openIdentityIndex(indexFile, secrets).catch((error) => {
      index = undefined;
      throw error;
    });
    return index;
  }
  const numbersOf = async (account: MailAccount) => (await openIndex()).mailbox(account);

  return {
    noteAccessFailure: client.noteAccessFailure,
    numbersOf,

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
      if (String(emailAddress).toLowerCase() !== account.email.toLowerCase()) {
        throw gmailError('Gmail подтвердил доступ к другому ящику.', 'GMAIL_API_ACCOUNT_MISMATCH');
      }
      await openIndex();
      return { ok: true };
    },

    async close(): Promise<void> {
      const open = index;
      index = undefined;
      (await open?.catch(() => undefined))?.close();
    },
  };
}
