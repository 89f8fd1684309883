import type { MailAccount } from '../../shared/accounts/account.ts';
import type { MessageSummary, ObservedMessage } from '../../shared/mail/message.ts';
import { isRecord } from '../../shared/records.ts';
import { UserError } from '../../shared/user-error.ts';
import type { MailProvider } from './mail-provider.ts';

/**
 * The sync service raises the method epoch of a connected mailbox whenever it changes the way it signs in. Folders and
 * UIDs learnt under one method are not trusted under another.
 */
type MethodReference = { methodEpoch?: number | null | undefined };

export function sameMethodEpoch(ref: MethodReference | undefined, epoch: number | null | undefined): boolean {
  // Null is a damaged epoch, not a missing one: it matches nothing.
  const referenceEpoch = ref?.methodEpoch === undefined ? 0 : ref.methodEpoch;
  return referenceEpoch !== null && referenceEpoch === (epoch ?? 0);
}

export function staleMethodRef(): UserError {
  return new UserError('Способ входа в почту изменился. Обновите список писем.', {
    code: 'MAIL_CLOUD_METHOD_CHANGED',
  });
}

/** Whether the account is still signed in as it was when the message was listed. */
export function isCurrentMethodRef(account: MailAccount, ref: MethodReference | undefined): boolean {
  return sameMethodEpoch(ref, account.cloudConnection?.methodEpoch);
}

export function requireCurrentMethodRef(account: MailAccount, ref: MethodReference | undefined): void {
  if (!isCurrentMethodRef(account, ref)) throw staleMethodRef();
}

/** The archive notes no epoch 0: with one on live messages, the page would take the two for different letters. */
export function withMethodEpoch<Ref extends object>(ref: Ref, methodEpoch: number | undefined): Ref {
  return methodEpoch ? { ...ref, methodEpoch } : ref;
}

/**
 * The same provider for one sign-in method at a time: messages that were listed under another one are refused before a
 * server is asked, and those that it answers are marked with the present one.
 */
export function ofPresentMethod(mail: MailProvider): MailProvider {
  return {
    ...mail,
    updateFlags: guardLiveMailOperation(mail.updateFlags),
    moveMessage: guardLiveMailOperation(mail.moveMessage),
    batchMessages: guardLiveMailOperation(mail.batchMessages),
    readAttachment: guardLiveMailOperation(mail.readAttachment),
    readAttachments: guardLiveMailOperation(mail.readAttachments),
    async withRawMessages(account, refs, consume) {
      for (const ref of refs) requireCurrentMethodRef(account, ref);
      return mail.withRawMessages(account, refs, consume);
    },
    async readMessage(account, ref) {
      requireCurrentMethodRef(account, ref);
      return stampLiveMailResult(account, await mail.readMessage(account, ref));
    },
    async listThread(account, ref) {
      requireCurrentMethodRef(account, ref);
      return stampPage(account, await mail.listThread(account, ref));
    },
    async listMessages(account, ...rest) {
      return stampPage(account, await mail.listMessages(account, ...rest));
    },
    async inboxNotificationPage(account, ...rest) {
      return stampPage(account, await mail.inboxNotificationPage(account, ...rest));
    },
    async listAcrossFolders(account, ...rest) {
      const answer = await mail.listAcrossFolders(account, ...rest);
      if (account.cloudConnection?.methodEpoch === undefined || !Array.isArray(answer?.pages)) return answer;
      const pages = answer.pages.map((entry) =>
        entry.page ? { ...entry, page: stampPage(account, entry.page) } : entry,
      );
      return { ...answer, pages };
    },
  };
}

/** For the operations whose first argument after the account is a message. */
function guardLiveMailOperation<Ref extends MethodReference, Rest extends unknown[], Result>(
  operation: (account: MailAccount, ref: Ref, ...rest: Rest) => Promise<Result>,
) {
  return async (account: MailAccount, ref: Ref, ...rest: Rest): Promise<Result> => {
    requireCurrentMethodRef(account, ref);
    return operation(account, ref, ...rest);
  };
}

function stampLiveMailResult<Ref extends { accountId: string }>(account: MailAccount, ref: Ref): Ref {
  // The sync service's answers are passed on as they came, so what should be a message may be anything.
  const isOwn = isRecord(ref) && ref.accountId === account.id;
  return isOwn ? withMethodEpoch(ref, account.cloudConnection?.methodEpoch) : ref;
}

type StampedPage = {
  messages: MessageSummary[];
  observed?: ObservedMessage[];
  cached?: boolean;
  offline?: boolean;
};

function stampPage<Page extends StampedPage>(account: MailAccount, page: Page): Page {
  // An archived page carries the epoch that was stored with its folder.
  if (account.cloudConnection?.methodEpoch === undefined || !isRecord(page) || page.cached || page.offline) {
    return page;
  }
  const { messages, observed } = page;
  return {
    ...page,
    ...(Array.isArray(messages) && {
      messages: messages.map((message) => stampLiveMailResult(account, message)),
    }),
    ...(Array.isArray(observed) && {
      observed: observed.map((message) => stampLiveMailResult(account, message)),
    }),
  };
}
