import type { MailAccount } from '../../shared/accounts/account.ts';
import { isRecord } from '../../shared/records.ts';
import { UserError } from '../../shared/user-error.ts';
import { IS_ABOUT_MESSAGES, type MailOperation } from './mail-provider-through.ts';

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

/** Refuses messages that were listed under another sign-in method, before a server is asked for them. */
export function guardLiveMailOperation(
  account: MailAccount,
  operation: MailOperation,
  args: unknown[],
): void {
  const [first] = args;
  if (IS_ABOUT_MESSAGES[operation]) requireCurrentMethodRef(account, first as MethodReference);
  if (operation !== 'withRawMessages') return;
  for (const ref of first as MethodReference[]) requireCurrentMethodRef(account, ref);
}

/** Marks the messages of an answer with the present sign-in method. */
export function stampLiveMailResult(
  account: MailAccount,
  operation: MailOperation,
  result: unknown,
): unknown {
  const { id, cloudConnection } = account;
  const epoch = cloudConnection?.methodEpoch;
  // The sync service's answers are passed on as they came, so what should be a message may be anything.
  if (epoch === undefined || !isRecord(result)) return result;
  const stamp = (message: unknown) =>
    isRecord(message) && message.accountId === id ? withMethodEpoch(message, epoch) : message;
  const stampPage = (page: unknown) => {
    // An archived page carries the epoch that was stored with its folder.
    if (!isRecord(page) || page.cached || page.offline) return page;
    const { messages, observed } = page;
    return {
      ...page,
      ...(Array.isArray(messages) && { messages: messages.map(stamp) }),
      ...(Array.isArray(observed) && { observed: observed.map(stamp) }),
    };
  };

  switch (operation) {
    case 'readMessage':
      return stamp(result);
    case 'listMessages':
    case 'listThread':
    case 'inboxNotificationPage':
      return stampPage(result);
    case 'listAcrossFolders': {
      const { pages } = result;
      if (!Array.isArray(pages)) return result;
      return {
        ...result,
        pages: pages.map((entry) => (entry.page ? { ...entry, page: stampPage(entry.page) } : entry)),
      };
    }
    default:
      return result;
  }
}
