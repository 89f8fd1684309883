import type { MailAccount } from '../../shared/accounts/account.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { BINDING_FIELDS, mailboxBinding, mailboxKey, sameMailbox } from './mailbox-binding.ts';

/**
 * Keeps the queued changes of a mailbox that is signed in to in another way from now on, when it has the same folders
 * and UIDs as before. Otherwise they would be dropped as changes of a mailbox that is gone.
 */
export function carryQueuedChanges(document: ProfileDocument, before: MailAccount, after: MailAccount): void {
  const old = mailboxBinding(before);
  const binding = mailboxBinding(after);
  for (const job of document.mailMutations ?? []) {
    if (!sameMailbox(job, old)) continue;
    for (const field of BINDING_FIELDS) delete job[field];
    Object.assign(job, binding);
  }
  const catalog = document.mailFolderCatalogs?.[before.id];
  if (catalog?.key !== mailboxKey(before)) return;
  document.mailFolderCatalogs = {
    ...document.mailFolderCatalogs,
    [after.id]: { ...catalog, key: mailboxKey(after) },
  };
}
