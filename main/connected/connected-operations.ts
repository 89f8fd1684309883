/*
 * Checks the page's raw input and passes it to the cloud mailbox operations. An account id is
 * resolved through the stored profile, so the page never supplies the account itself. After a
 * mailbox has been connected the change is published to the other computers, and the caller waits
 * for that attempt. Disconnecting goes through `keepLetters`, which decides when the connection
 * really ends.
 */
import type { MailAccount } from '../../shared/accounts/account.ts';
import type { OperationTable } from '../../shared/bridge/operations.ts';
import { UserError } from '../../shared/user-error.ts';
import { findAccount } from '../accounts/stored-account.ts';
import type { KeepLetters } from '../compose/shared-drafts/keep-letters.ts';
import { inputText } from '../kit/input/input-text.ts';
import type { ProfileStore } from '../profile/profile-document.ts';
import type { CloudMail } from './cloud-mail.ts';

type Dependencies = Pick<ProfileStore, 'load'> & {
  cloudMail: CloudMail;
  /** Publishes the change to the user's other computers. */
  syncRunAuto(): Promise<unknown>;
  /** Ends a connection after the unfinished letters in its mailbox have been copied to this computer. */
  keepLetters: KeepLetters;
};

/** The page's operations for mailboxes that all devices share. */
export function createConnectedOperations(dependencies: Dependencies) {
  const { load, cloudMail, syncRunAuto, keepLetters } = dependencies;
  const accountOf = async (accountId: unknown): Promise<MailAccount> =>
    findAccount(await load(), inputText(accountId, 'аккаунт', 128));
  // Without an id the result is undefined, which means that a new mailbox is being connected.
  const chosen = (accountId: unknown) => (accountId ? accountOf(accountId) : undefined);
  // Text of nothing but spaces counts as absent, so "  " doesn't become a display name.
  const optional = (value: unknown, label: string, maximum: number) =>
    value === undefined ? undefined : inputText(value, label, maximum).trim() || undefined;
  // A failed publication is ignored, because the mailbox is already connected and the operation
  // has succeeded.
  const publish = () => syncRunAuto().catch(() => {});

  return {
    async connectCloudMailbox({ provider, accountId, email, displayName, mailbox }) {
      const isMailbox = provider === 'outlook' && (mailbox === 'personal' || mailbox === 'work');
      // The mailbox type makes sense for Outlook alone. For example, `gmail` with `work` is
      // refused before any sign-in begins.
      if (mailbox !== undefined && !isMailbox) {
        throw new UserError('Выберите тип почтового аккаунта Microsoft.');
      }
      const account = await cloudMail.connect({
        provider,
        previous: await chosen(accountId),
        email: optional(email, 'email', 320),
        displayName: optional(displayName, 'имя', 120),
        mailbox,
      });
      await publish();
      return account;
    },

    async connectManagedImapMailbox({ accountId, email, password, displayName, servers, login }) {
      const previous = await chosen(accountId);
      // An existing account keeps its own address, so an email sent along with its id is ignored.
      const address = previous ? undefined : inputText(email, 'email', 320).trim();
      // Unlike the address, the password isn't trimmed, since spaces can belong to it.
      const typedPassword = password === undefined ? undefined : inputText(password, 'пароль', 4096);
      const name = optional(displayName, 'имя', 120);
      const account = await cloudMail.connectManagedImap({
        previous,
        ...(address !== undefined && { email: address }),
        ...(typedPassword !== undefined && { password: typedPassword }),
        ...(name !== undefined && { displayName: name }),
        ...(servers && { servers }),
        ...(login && { login }),
      });
      await publish();
      return account;
    },

    async cancelCloudMailboxAuth() {
      cloudMail.cancel();
    },

    async disconnectCloudMailbox({ accountId }) {
      const account = await accountOf(accountId);
      const { cloudConnection } = account;
      if (!cloudConnection) throw new UserError('Этот почтовый ящик подключён локально.');
      await keepLetters({ connectionIds: [cloudConnection.id] }, () => cloudMail.disconnect(account));
    },

    listShareableMailboxes: cloudMail.listShareableMailboxes,

    async shareMailboxes(input) {
      // Sharing may take a while and the user may change meanwhile. The token is compared
      // afterwards, so that one user's result doesn't cause a publication in another's session.
      const token = (await load()).sync?.token;
      const results = await cloudMail.shareMailboxes(input);
      const isSameUser = (await load()).sync?.token === token;
      if (isSameUser && results.some(({ status }) => status === 'connected')) await publish();
      return results;
    },
  } satisfies Partial<OperationTable>;
}
