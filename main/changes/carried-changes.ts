import type { MailAccount } from '../../shared/accounts/account.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { BINDING_FIELDS, mailboxBinding, mailboxKey, sameMailbox } from './mailbox-binding.ts';

/**
 * Keeps the queued changes of a mailbox that is signed in to in another way from now on. Otherwise they would be dropped
 * as changes of a mailbox that is gone.
 */
export function carryQueuedChanges(document: ProfileDocument, before: MailAccount, after: MailAccount): void {
  const old = mailboxBinding(before);
  const binding = mailboxBinding(after);
  const { methodEpoch } = binding;
  for (const job of document.mailMutations ?? []) {
    if (!sameMailbox(job, old)) continue;
    for (const field of BINDING_FIELDS) delete job[field];
    Object.assign(job, binding);
    const places: ({ methodEpoch?: number } | undefined)[] = (job.messages ?? []).flatMap((message) => {
      return [message.source, message.target, message.real];
    });
    if (job.messages) places.push(job.input);
    for (const place of places) {
      delete place?.methodEpoch;
      if (place && methodEpoch > 0) place.methodEpoch = methodEpoch;
    }
  }
  const catalog = document.mailFolderCatalogs?.[before.id];
  if (catalog?.key !== mailboxKey(before)) return;
  document.mailFolderCatalogs = {
    ...document.mailFolderCatalogs,
    [after.id]: { ...catalog, key: mailboxKey(after) },
  };
}
