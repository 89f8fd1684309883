import type { MailAccount } from '../../../shared/accounts/account.ts';
import { testConnection } from './connection-test.ts';
import { countInboxUnread } from './imap-values.ts';
import { withClient } from './mail-connection.ts';
import { listAcrossFolders, listMessages } from './mail-list.ts';
import type { AcrossFoldersOptions, ListingOptions, MailProvider } from './mail-provider.ts';
import { type MailServiceContext, mailServiceContext } from './mail-service-context.ts';

/** The mail provider that speaks IMAP and SMTP itself. It keeps nothing between calls. */
export class MailService implements Partial<MailProvider> {
  readonly #context: MailServiceContext;

  constructor(dependencies: Partial<MailServiceContext> = {}) {
    this.#context = mailServiceContext(dependencies);
  }

  testConnection(account: MailAccount, accessToken?: string, signal?: AbortSignal) {
    return testConnection(this.#context, account, accessToken, signal);
  }
  getInboxUnreadCount(account: MailAccount): Promise<number | null> {
    return withClient(this.#context, account, countInboxUnread);
  }

  listMessages(account: MailAccount, options: ListingOptions, signal?: AbortSignal) {
    return listMessages(this.#context, account, options, signal);
  }
  listAcrossFolders(account: MailAccount, options: AcrossFoldersOptions, signal?: AbortSignal) {
    return listAcrossFolders(this.#context, account, options, signal);
  }
}
