import type { MailAccount } from '../../shared/accounts/account.ts';
import { isRecord } from '../../shared/records.ts';
import { UserError } from '../../shared/user-error.ts';
import type { MailProvider } from './mail-provider.ts';

/**
 * The sync service raises the method epoch of a connected mailbox whenever it changes the way it signs in. Folders and
 * UIDs learnt under one method are not trusted under another.
 */
type MethodReference = { methodEpoch?: number | null | undefined };
type ProviderOperation = keyof MailProvider;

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

export function requireCurrentMethodRef(account: MailAccount, ref: MethodReference | undefined): void {
  if (!sameMethodEpoch(ref, account.cloudConnection?.methodEpoch)) throw staleMethodRef();
}

export function withMethodEpoch<Ref extends object>(ref: Ref, methodEpoch: number | undefined): Ref {
  return methodEpoch === undefined ? ref : { ...ref, methodEpoch };
}

const TAKES_ONE_REFERENCE: ReadonlySet<ProviderOperation> = new Set([
  'readMessage',
  'listThread',
  'updateFlags',
  'moveMessage',
  'batchMessages',
  'readAttachment',
  'readAttachments',
]);

/** Refuses an operation on a message that was listed under another sign-in method. */
export function guardLiveMailOperation(
  account: MailAccount,
  operation: ProviderOperation,
  args: readonly unknown[],
): void {
  const [first] = args;
  if (TAKES_ONE_REFERENCE.has(operation)) requireCurrentMethodRef(account, first as MethodReference);
  if (operation === 'withRawMessages') {
    for (const ref of first as MethodReference[]) requireCurrentMethodRef(account, ref);
  }
}

/** Marks what a live operation answered with the method it was read under. */
export function stampLiveMailResult<Result>(
  account: MailAccount,
  operation: ProviderOperation,
  result: Result,
): Result {
  const methodEpoch = account.cloudConnection?.methodEpoch;
  if (methodEpoch === undefined || !isRecord(result)) return result;
  const stamp = (record: unknown) =>
    isRecord(record) && record.accountId === account.id ? withMethodEpoch(record, methodEpoch) : record;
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
  const stampEntry = (entry: unknown) =>
    isRecord(entry) && entry.page ? { ...entry, page: stampPage(entry.page) } : entry;
  switch (operation) {
    case 'readMessage':
      return stamp(result) as Result;
    case 'listMessages':
    case 'listThread':
    case 'inboxNotificationPage':
      return stampPage(result) as Result;
    case 'listAcrossFolders':
      return Array.isArray(result.pages)
        ? ({ ...result, pages: result.pages.map(stampEntry) } as Result)
        : result;
    default:
      return result;
  }
}
