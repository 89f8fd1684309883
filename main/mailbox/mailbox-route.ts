import type { MailAccount, OAuthAccount } from '../../shared/accounts/account.ts';
import type { DeliveryResult } from '../../shared/compose/draft.ts';
import { UserError } from '../../shared/user-error.ts';
import type { MailMutationJob, MutationResult, QueuedMessage } from '../changes/mail-mutation.ts';
import type { MailProvider } from '../mail/mail-provider.ts';
import { mailProviderThrough } from '../mail/mail-provider-through.ts';
import type { MailService } from '../mail/mail-service.ts';
import type { MailServiceContext } from '../mail/mail-service-context.ts';
import { ofPresentMethod, sameMethodEpoch, staleMethodRef } from '../mail/method-reference.ts';
import type { OutgoingLetter } from '../mail/smtp/outgoing-letter.ts';
import type { ProfileStore } from '../profile/profile-document.ts';

/** Whatever serves a mailbox: its mail operations, its queued changes and the tokens for its servers. */
export type MailboxRoute = {
  provider: MailProvider;
  execute(
    account: MailAccount,
    job: MailMutationJob,
    signal: AbortSignal,
  ): Promise<MutationResult | undefined>;
  /** Never asked for inside a change of the profile: a sign-in may have to store its renewed grant. */
  getAccessToken(account: MailAccount): Promise<string>;
  /** Has a refused token replaced. False when it was not lent, so that nobody else can. */
  rejectAccessToken(account: MailAccount, token: string): boolean;
};

type TokenSource = { accessToken(account: MailAccount): Promise<string> };
type Enqueue = (operation: string, args: unknown[]) => Promise<MutationResult | undefined>;

/** The sync service, for the mailboxes that it signs in to. */
export type CloudMail = {
  /** Lends a token, in place of the refused one when that is given. */
  getAccessToken(account: MailAccount, rejectedToken?: string): Promise<string>;
  /** Has a change carried out; the id of the job keeps it from being done twice. */
  enqueueMutation(
    account: MailAccount,
    jobId: string,
    operation: string,
    args: unknown[],
    options: { signal: AbortSignal },
  ): Promise<MutationResult | undefined>;
};

/** What is asked for, and what is known of the letters besides their numbers. */
type GmailJob = Pick<MailMutationJob, 'operation' | 'input'> & {
  messages?: QueuedMessage[] | undefined;
};

/** The Gmail interface, for the Gmail mailboxes among them. A plain table: what it lacks is refused. */
export type GmailApiMail = Partial<MailProvider> & {
  /** Has a refused access token replaced. */
  noteAccessFailure(account: MailAccount, error: unknown): Promise<void>;
  sendRawMessage(account: MailAccount, letter: OutgoingLetter): Promise<DeliveryResult>;
  /** Says the change in labels, the only folders Gmail has, and enqueues that. */
  executeQueuedMutation(
    account: MailAccount,
    job: GmailJob,
    enqueue: Enqueue,
  ): Promise<MutationResult | undefined>;
};

type Dependencies = Pick<ProfileStore, 'load'> & {
  /** Speaks IMAP and SMTP. */
  directMail: (
    context: Pick<MailServiceContext, 'getAccessToken' | 'rejectAccessToken' | 'sendGmail'>,
  ) => MailService;
  /** Signs in Gmail and Yandex mailboxes of this computer. */
  mailOAuth: TokenSource;
  microsoftOAuth: TokenSource;
  cloudMail: CloudMail;
  /** The sync service performs the operations of its Yandex and IMAP mailboxes itself. A plain table, too. */
  gatewayMail: Partial<MailProvider>;
  gmailMail: GmailApiMail;
};

export type MailboxRoutes = {
  mailboxRoute: (account: MailAccount) => MailboxRoute;
  /** The servers of all accounts behind one provider. */
  remoteMail: MailProvider;
};

/** Decides who serves each account. */
export function createMailboxRoutes(dependencies: Dependencies): MailboxRoutes {
  const { load, directMail, mailOAuth, microsoftOAuth, cloudMail, gatewayMail, gmailMail } = dependencies;

  const direct = ofPresentMethod(
    directMail({
      getAccessToken: (account: OAuthAccount) => mailboxRoute(account).getAccessToken(account),
      rejectAccessToken: (account, token) => mailboxRoute(account).rejectAccessToken(account, token),
      sendGmail: (account, letter) =>
        invokeGmail(gmailMail, account, () => gmailMail.sendRawMessage(account, letter)),
    }),
  );
  const onThisComputer: MailboxRoute = {
    provider: direct,
    // A change that is under way is not interrupted: nobody could tell whether the server has it.
    execute: (account, job) => perform(direct, account, job),
    getAccessToken: (account) => mailOAuth.accessToken(account),
    rejectAccessToken: () => false,
  };
  const outlookOnThisComputer: MailboxRoute = {
    ...onThisComputer,
    getAccessToken: (account) => microsoftOAuth.accessToken(account),
  };
  const connectedOutlook: MailboxRoute = {
    provider: direct,
    execute: (account, { id, operation, input }, signal) =>
      cloudMail.enqueueMutation(account, id, operation, [input], { signal }),
    getAccessToken: (account) => cloudMail.getAccessToken(account),
    rejectAccessToken(account, token) {
      cloudMail.getAccessToken(account, token).catch(() => {});
      return true;
    },
  };
  const throughGateway: MailboxRoute = { ...connectedOutlook, provider: connected(gatewayMail) };
  const throughGmail: MailboxRoute = {
    ...connectedOutlook,
    // The message is composed here and only leaves over the Gmail interface.
    provider: connected({ ...notingAccessFailures(gmailMail), sendMessage: direct.sendMessage }),
    execute: (account, job, signal) =>
      gmailMail.executeQueuedMutation(account, job, (name, args) =>
        cloudMail.enqueueMutation(account, job.id, name, args, { signal }),
      ),
  };

  function mailboxRoute({ provider, cloudConnection }: MailAccount): MailboxRoute {
    if (!cloudConnection) return provider === 'outlook' ? outlookOnThisComputer : onThisComputer;
    if (provider === 'outlook') return connectedOutlook;
    return provider === 'gmail' ? throughGmail : throughGateway;
  }

  /** A provider of connected mailboxes, which can be switched to another sign-in while they are asked. */
  function connected(provider: Partial<MailProvider>): MailProvider {
    const mail = { ...unsupportedMail, ...provider };
    return ofPresentMethod({
      ...mail,
      async inboxNotificationPage(account, ...rest) {
        const page = await mail.inboxNotificationPage(account, ...rest);
        await assertSameMethod(account);
        return page;
      },
    });
  }

  /** New mail is announced for the mailbox as it is now, not as it was when the server was asked. */
  async function assertSameMethod({ id, provider, cloudConnection }: MailAccount): Promise<void> {
    if (cloudConnection?.methodEpoch === undefined) return;
    const { accounts } = await load();
    const now = accounts.find((account) => account.id === id && account.provider === provider);
    const same =
      now?.cloudConnection?.status === 'connected' &&
      now.cloudConnection.id === cloudConnection.id &&
      now.cloudConnection.ownerId === cloudConnection.ownerId &&
      sameMethodEpoch(cloudConnection, now.cloudConnection.methodEpoch);
    if (!same) throw staleMethodRef();
  }

  return {
    mailboxRoute,
    remoteMail: mailProviderThrough((account, call) => call(mailboxRoute(account).provider)),
  };
}

/** The mail operation that a queued change stands for. */
async function perform(
  mail: MailProvider,
  account: MailAccount,
  job: MailMutationJob,
): Promise<MutationResult | undefined> {
  switch (job.operation) {
    case 'updateFlags':
      return mail.updateFlags(account, job.input);
    case 'batchMessages':
      return mail.batchMessages(account, { ...job.input, ...(job.mayBeDone && { mayBeDone: true }) });
    case 'createMailFolder':
      return mail.createMailFolder(account, job.input);
    case 'renameMailFolder':
      return mail.renameMailFolder(account, job.input);
    case 'moveMailFolder':
      return mail.moveMailFolder(account, job.input);
    case 'deleteMailFolder':
      await mail.deleteMailFolder(account, job.input);
      return undefined;
  }
}

/** Runs a call of the Gmail interface. When its token was refused, a new one is fetched in the background. */
export async function invokeGmail<Result>(
  gmailMail: Pick<GmailApiMail, 'noteAccessFailure'>,
  account: MailAccount,
  call: () => Promise<Result>,
): Promise<Result> {
  try {
    return await call();
  } catch (error) {
    gmailMail.noteAccessFailure(account, error).catch(() => {});
    throw error;
  }
}

function notingAccessFailures(gmailMail: GmailApiMail): MailProvider {
  const mail = { ...unsupportedMail, ...gmailMail };
  return mailProviderThrough((account, call) => invokeGmail(gmailMail, account, () => call(mail)));
}

async function unsupported(): Promise<never> {
  throw new UserError('Эта операция пока недоступна для подключённого ящика.', {
    code: 'MAIL_CLOUD_UNSUPPORTED',
  });
}

const unsupportedMail = mailProviderThrough(unsupported);
