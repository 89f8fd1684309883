import type { MailAccount, OAuthAccount } from '../../shared/accounts/account.ts';
import type { DeliveryResult } from '../../shared/compose/draft.ts';
import { isSameConnection } from '../accounts/mailbox-identity.ts';
import type {
  FolderInputs,
  MailMutationJob,
  MessageInputs,
  MutationResult,
} from '../changes/mail-mutation.ts';
import { derivedUuid } from '../kit/derived-uuid.ts';
import type { MailAccess } from '../mail/access/mail-access.ts';
import { type AskMail, mailAccessThrough, perform } from '../mail/access/mail-access-through.ts';
import {
  guardLiveMailOperation,
  staleMethodRef,
  stampLiveMailResult,
} from '../mail/access/method-reference.ts';
import { type OnArrival, watchArrivals } from '../mail/list/watch-arrivals.ts';
import type { MailService } from '../mail/service/mail-service.ts';
import type { MailServiceContext } from '../mail/service/mail-service-context.ts';
import type { OutgoingLetter } from '../mail/smtp/outgoing-letter.ts';
import type { ProfileStore } from '../profile/profile-document.ts';

/** The connection to a mailbox: its mail operations, its queued changes and its access tokens. */
type MailboxRoute = {
  ask: AskMail;
  execute(
    account: MailAccount,
    job: MailMutationJob,
    signal: AbortSignal,
  ): Promise<MutationResult | undefined>;
  /** Don't call this inside a change of the profile: the sign-in may have to store a renewed grant. */
  getAccessToken(account: MailAccount): Promise<string>;
  /** Replaces a rejected token. False if that may not be the only cause. Fails if a new sign-in is needed. */
  rejectAccessToken(account: MailAccount, token: string): Promise<boolean>;
};

type TokenSource = {
  accessToken(account: MailAccount): Promise<string>;
  refuseToken(account: MailAccount, token: string): Promise<void>;
};
/** Missing operations are rejected. */
type GmailMail = Partial<MailAccess> & {
  noteAccessFailure(account: MailAccount, failure: unknown): Promise<void>;
  sendRawMessage(account: MailAccount, letter: OutgoingLetter): Promise<DeliveryResult>;
  /** Converts a queued change to label changes, and passes on each `part`. */
  executeQueuedMutation(
    account: MailAccount,
    job: MailMutationJob,
    enqueue: (operation: string, args: unknown[], part: number) => Promise<MutationResult | undefined>,
  ): Promise<MutationResult | undefined>;
};
type SyncService = {
  getAccessToken(account: MailAccount, rejectedToken?: string): Promise<string>;
  enqueueMutation(
    account: MailAccount,
    jobId: string,
    operation: string,
    args: unknown[],
    options?: { signal?: AbortSignal },
  ): Promise<MutationResult | undefined>;
};

type Dependencies = Pick<ProfileStore, 'load'> & {
  /** Uses IMAP and SMTP. */
  directMail: (
    context: Pick<MailServiceContext, 'getAccessToken' | 'rejectAccessToken' | 'sendGmail'>,
  ) => () => Promise<MailService>;
  /** Tokens for Gmail and Yandex mailboxes that are signed in to on this computer. */
  mailOAuth: TokenSource;
  microsoftOAuth: TokenSource;
  /** The sync service, for mailboxes that it signs in to. */
  cloudMail: SyncService;
  /** The sync service's own operations for its Yandex and IMAP mailboxes. Missing ones are rejected. */
  gatewayMail: Partial<MailAccess>;
  /** Gmail mailboxes connected through the sync service. */
  gmailMail: () => Promise<GmailMail>;
  onArrival: OnArrival;
};

export type MailboxRoutes = {
  mailboxRoute: (account: MailAccount) => MailboxRoute;
  remoteMail: MailAccess;
  /** Fails if changes can't reach the account at present: no connection, a refused sign-in or no sync service. */
  requireAnswer: (account: MailAccount) => Promise<unknown>;
};

export function createMailboxRoutes(dependencies: Dependencies): MailboxRoutes {
  const { load, mailOAuth, microsoftOAuth, cloudMail, gatewayMail, gmailMail, onArrival } = dependencies;

  /** All requests to mail servers and their answers go through this function. */
  const ask: AskMail = async (account, operation, args) => {
    guardLiveMailOperation(account, operation, args);
    const answer = await mailboxRoute(account).ask(account, operation, args);
    return stampLiveMailResult(account, operation, answer);
  };
  const remoteMail = watchArrivals(mailAccessThrough(ask), onArrival);

  const directMail = dependencies.directMail({
    getAccessToken: (account: OAuthAccount) => mailboxRoute(account).getAccessToken(account),
    rejectAccessToken: (account, token) => mailboxRoute(account).rejectAccessToken(account, token),
    sendGmail: (account, letter) => askGmail(account, (gmail) => gmail.sendRawMessage(account, letter)),
  });
  /** If Gmail rejects the token, a new one is requested in the background. */
  async function askGmail<Result>(account: MailAccount, question: (gmail: GmailMail) => Promise<Result>) {
    const gmail = await gmailMail();
    return question(gmail).catch((error) => {
      gmail.noteAccessFailure(account, error).catch(() => {});
      throw error;
    });
  }

  const onThisComputer: MailboxRoute = {
    ask: async (account, operation, args) => perform(await directMail(), account, operation, args),
    // A running change isn't cancelled: afterwards it would be unknown whether the server has applied it.
    execute: async (account, { operation, input, copying, noteCopying, formerLabels }) =>
      (await carryOut(remoteMail, account, operation, {
        ...input,
        ...(copying && { copying }),
        ...(noteCopying && { noteCopying }),
        ...(formerLabels && { formerLabels }),
      })) ?? undefined,
    ...tokensOf(mailOAuth),
  };
  const outlookOnThisComputer: MailboxRoute = { ...onThisComputer, ...tokensOf(microsoftOAuth) };
  const connectedOutlook: MailboxRoute = {
    ...onThisComputer,
    execute: (account, { id, operation, input }, signal) =>
      cloudMail.enqueueMutation(account, id, operation, [input], { signal }),
    getAccessToken: (account) => cloudMail.getAccessToken(account),
    async rejectAccessToken(account, token) {
      cloudMail.getAccessToken(account, token).catch(() => {});
      return true;
    },
  };
  const throughGateway: MailboxRoute = {
    ...connectedOutlook,
    ask: whileConnected((account, operation, args) => perform(gatewayMail, account, operation, args)),
  };
  const throughGmail: MailboxRoute = {
    ...connectedOutlook,
    // A letter is composed on this computer; Gmail's API only sends it.
    ask: whileConnected((account, operation, args) =>
      operation === 'sendMessage'
        ? onThisComputer.ask(account, operation, args)
        : askGmail(account, (gmail) => perform(gmail, account, operation, args)),
    ),
    execute: async (account, job, signal) =>
      (await gmailMail()).executeQueuedMutation(account, job, (name, args, part) => {
        const id = part === 0 ? job.id : derivedUuid(`${job.id} ${part}`);
        return cloudMail.enqueueMutation(account, id, name, args, { signal });
      }),
  };

  function mailboxRoute({ provider, cloudConnection }: MailAccount): MailboxRoute {
    if (!cloudConnection) return provider === 'outlook' ? outlookOnThisComputer : onThisComputer;
    if (provider === 'outlook') return connectedOutlook;
    return provider === 'gmail' ? throughGmail : throughGateway;
  }

  /** Discards new mail if the mailbox's connection has changed since the request. */
  function whileConnected(ask: AskMail): AskMail {
    return async (account, operation, args) => {
      const answer = await ask(account, operation, args);
      if (operation === 'inboxNotificationPage') await requireSameMethod(account);
      return answer;
    };
  }

  async function requireSameMethod(account: MailAccount): Promise<void> {
    if (account.cloudConnection?.methodEpoch === undefined) return;
    const now = (await load()).accounts.find(({ id }) => id === account.id);
    const isConnected = now?.cloudConnection?.status === 'connected';
    if (!isConnected || !isSameConnection(now, account)) throw staleMethodRef();
  }

  async function requireAnswer(account: MailAccount): Promise<unknown> {
    // An open connection to Outlook works without the sync service, which carries out the changes.
    if (mailboxRoute(account) === connectedOutlook) await cloudMail.getAccessToken(account);
    return remoteMail.getInboxUnreadCount(account);
  }

  return { mailboxRoute, remoteMail, requireAnswer };
}

type Queued = MessageInputs & FolderInputs;

/** Generic, so that the compiler checks each queued input against the operation that gets it. */
function carryOut<Name extends keyof Queued>(
  mail: { [Of in Name]: (account: MailAccount, input: Queued[Of]) => Promise<MutationResult | void> },
  account: MailAccount,
  operation: Name,
  input: Queued[Name],
) {
  return mail[operation](account, input);
}

function tokensOf(source: TokenSource): Pick<MailboxRoute, 'getAccessToken' | 'rejectAccessToken'> {
  return {
    getAccessToken: (account) => source.accessToken(account),
    async rejectAccessToken(account, token) {
      await source.refuseToken(account, token);
      return false;
    },
  };
}
