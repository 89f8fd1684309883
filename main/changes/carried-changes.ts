import type { MailAccount } from '../../shared/accounts/account.ts';
import type { MessagePlace } from '../../shared/mail/message.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { BINDING_FIELDS, mailboxBinding, mailboxKey, sameMailbox } from './mailbox-binding.ts';
import { foreignValidity } from './message-places.ts';
import { isPending, jobsOf } from './queued-jobs.ts';

/**
 * Keeps the queued changes of a mailbox that is signed in to in another way from now on. Otherwise they would be dropped
 * as changes of a mailbox that is gone.
 */
export function carryQueuedChanges(
  document: ProfileDocument,
  before: MailAccount,
  after: MailAccount,
  /** The server may have given the letters other numbers. */
  { isElsewhere = false } = {},
): void {
  const old = mailboxBinding(before);
  const binding = mailboxBinding(after);
  const { methodEpoch } = binding;
  for (const job of document.mailMutations ?? []) {
    if (!sameMailbox(job, old)) continue;
    for (const field of BINDING_FIELDS) delete job[field];
    Object.assign(job, binding);
    const places: (Partial<MessagePlace> | undefined)[] = (job.messages ?? []).flatMap((message) => {
      return [message.source, message.target, message.real];
    });
    if (job.messages) places.push(job.input);
    for (const place of places) {
      delete place?.methodEpoch;
      if (place && methodEpoch > 0) place.methodEpoch = methodEpoch;
      if (place && isElsewhere) place.uidValidity = foreignValidity(place.uidValidity);
    }
  }
  if (isElsewhere) return;
  const catalog = document.mailFolderCatalogs?.[before.id];
  if (catalog?.key !== mailboxKey(before)) return;
  document.mailFolderCatalogs = {
    ...document.mailFolderCatalogs,
    [after.id]: { ...catalog, key: mailboxKey(after) },
  };
}

/** The changes are dropped: nobody can say that they are meant for the mailbox that the account has now. */
export function tellLostChanges(document: ProfileDocument, before: MailAccount, after: MailAccount): void {
  const lost = jobsOf(document, before).filter((job) => isPending(job) && !job.unasked).length;
  if (lost === 0) return;
  const error = 'Настройки аккаунта изменились. Обновите список писем.';
  document.mailMutationFailure = {
    accountId: after.id,
    count: (document.mailMutationFailure?.count ?? 0) + lost,
    error,
  };
}
