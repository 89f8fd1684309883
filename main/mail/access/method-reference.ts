import type { MailAccount } from '../../../shared/accounts/account.ts';
import { isRecord } from '../../../shared/records.ts';
import { UserError } from '../../../shared/user-error.ts';
import { IS_ABOUT_MESSAGES, type MailOperation } from './mail-access-through.ts';

/**
 * The sync service increases the method epoch of a connected mailbox when its sign-in method changes. Folders and
 * UIDs from one method are not valid under another.
 */
type MethodReference = { methodEpoch?: number | null | undefined };

export function sameMethodEpoch(ref: MethodReference | undefined, epoch: number | null | undefined): boolean {
  // Null means a damaged epoch, not a missing one, and matches nothing.
  const referenceEpoch = ref?.methodEpoch === undefined ? 0 : ref.methodEpoch;
  return referenceEpoch !== null && referenceEpoch === (epoch ?? 0);
}

export function staleMethodRef(): UserError {
  return new UserError('Способ входа в почту изменился. Обновите список писем.', {
    code: 'MAIL_CLOUD_METHOD_CHANGED',
  });
}

/** Whether the account's sign-in method is the same as when the message was listed. */
export function isCurrentMethodRef(account: MailAccount, ref: MethodReference | undefined): boolean {
  return sameMethodEpoch(ref, account.cloudConnection?.methodEpoch);
}

export function requireCurrentMethodRef(account: MailAccount, ref: MethodReference | undefined): void {
  if (!isCurrentMethodRef(account, ref)) throw staleMethodRef();
}

/**
 * Leaves out an epoch of 0, as the archive does. Otherwise the page would treat live and archived copies as different
 * letters.
 */
export function withMethodEpoch<Ref extends object>(ref: Ref, methodEpoch: number | undefined): Ref {
  return methodEpoch ? { ...ref, methodEpoch } : ref;
}

/** Refuses messages listed under another sign-in method before a server is contacted. */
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

/** Adds the present sign-in method to the messages of a result. */
export function stampLiveMailResult(
  account: MailAccount,
  operation: MailOperation,
  result: unknown,
): unknown {
  const { id, cloudConnection } = account;
  const epoch = cloudConnection?.methodEpoch;
  // The sync service's results are passed on unchecked, so messages may have any form.
  if (epoch === undefined || !isRecord(result)) return result;
  const stamp = (message: unknown) =>
    isRecord(message) && message.accountId === id ? withMethodEpoch(message, epoch) : message;
  const stampPage = (page: unknown) => {
    // Archived pages have the epoch that was stored with their folder.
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
