/*
 * Checks the stored reference before connecting, then opens the folder read-only, compares its
 * epoch and asks the server for the uid. The result repeats the reference and adds the account's
 * id; a missing letter fails with `NOT_FOUND`.
 */
import type { MailAccount } from '../../../shared/accounts/account.ts';
import { isUidValidity } from '../../../shared/mail/message.ts';
import { fail, folderName, messageUid } from '../../kit/input/mail-input.ts';
import type { MailAccess } from '../access/mail-access.ts';
import type { ImapClient } from '../imap/imap-client.ts';
import { assertMailboxEpoch } from '../imap/imap-values.ts';
import type { DirectAccount } from '../service/direct-account.ts';
import { withClient } from '../service/mail-connection.ts';
import type { MailServiceContext } from '../service/mail-service-context.ts';

/** Checks that the message of a reminder still exists. */
export async function resolveMailReminder(
  context: MailServiceContext,
  account: MailAccount,
  ref: Parameters<MailAccess['resolveMailReminder']>[1],
  signal?: AbortSignal,
): ReturnType<MailAccess['resolveMailReminder']> {
  const { uidValidity } = ref;
  if (!isUidValidity(uidValidity)) fail('Некорректная версия папки.');
  const folder = folderName(ref.folder);
  const uid = messageUid(ref.uid);
  const look = async (client: ImapClient, { id: accountId }: DirectAccount) => {
    await client.openMailbox(folder, { readOnly: true });
    // Must follow the opening, which makes the folder's current epoch known. After a change of
    // epoch, the uid could point to another letter.
    assertMailboxEpoch(client, uidValidity);
    // Asks for the uid alone, so nothing of the letter itself is transferred.
    const rows = await client.fetch([uid], { uid: true });
    signal?.throwIfAborted();
    // Compares uids instead of counting rows, so a row of another letter isn't taken for this one.
    if (!rows.some((row) => row.uid === uid)) fail('Письмо больше не существует в этой папке', 'NOT_FOUND');
    return { accountId, folder, uid, uidValidity };
  };
  return withClient(context, account, look, { signal, onlyReads: true });
}
