import type { MailAccount } from '../../shared/accounts/account.ts';
import { loadedOnce } from '../kit/loaded-once.ts';
import type { SecretStore } from '../shell/desktop-shell.ts';
import {
  type AskGmail,
  createGmailClient,
  type GmailAccess,
  type GmailClientDependencies,
} from './gmail-client.ts';
import { gmailError } from './gmail-errors.ts';
import { type MailboxNumbers, openIdentityIndex } from './identity-index.ts';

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
  const index = loadedOnce(() => openIdentityIndex(indexFile, secrets));
  const numbersOf = async (account: MailAccount) => (await index.get()).mailbox(account);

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
      const isSame =
        typeof emailAddress === 'string' && emailAddress.toLowerCase() === account.email.toLowerCase();
      if (!isSame) {
        throw gmailError('Gmail подтвердил доступ к другому ящику.', 'GMAIL_API_ACCOUNT_MISMATCH');
      }
      await index.get();
      return { ok: true };
    },

    async close(): Promise<void> {
      const open = index.getIfLoaded();
      index.forget();
      (await open)?.close();
    },
  };
}
