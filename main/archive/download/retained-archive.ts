import { isManagedImap, type MailAccount } from '../../../shared/accounts/account.ts';
import { matchesMailboxIdentity } from '../../accounts/mailbox-identity.ts';
import type { ArchiveFolderEntry } from '../store/archive-folder-entry.ts';
import { archiveMethodChanged, preservedMethodArchive } from '../store/copy-mark.ts';
import type { MailArchive } from '../store/mail-archive.ts';

type StoredArchive = Pick<MailArchive, 'folderMailboxIds' | 'count'>;

/** The reason why the mailbox can't be downloaded at all at the moment. */
export function managedImapUnavailable(account: MailAccount): string | undefined {
  const connection = account.cloudConnection;
  if (!isManagedImap(account) || !connection) return undefined;
  if (connection.status !== 'connected') {
    return 'Переподключите корпоративный ящик, чтобы продолжить загрузку архива.';
  }
  if (connection.archiveMailboxId === undefined) {
    return 'Velmora Sync пока не подтвердил настройки IMAP для архива.';
  }
  return undefined;
}

/**
 * The reason why the stored copy must not be changed: it may be the only copy of another mailbox, or come from an
 * earlier sign-in method. `downloaded` is the number of stored messages, if known.
 */
export async function retainedImapArchiveProblem(
  archive: StoredArchive,
  account: MailAccount,
  catalog: readonly ArchiveFolderEntry[],
  downloaded?: number,
): Promise<string | undefined> {
  const hasMessages = async () => (downloaded ?? (await archive.count(account.id))) > 0;
  if (archiveMethodChanged(account)) {
    const isOfAnotherMethod =
      catalog.length > 0
        ? catalog.some((entry) => archiveMethodChanged(account, entry))
        : (await hasMessages()) || (await archive.folderMailboxIds(account.id)).length > 0;
    if (isOfAnotherMethod) return preservedMethodArchive;
  }
  if (!isManagedImap(account)) return undefined;
  const unavailable = managedImapUnavailable(account);
  if (unavailable) return unavailable;
  const mailboxIds = [
    ...catalog.map(({ mailboxId }) => mailboxId),
    ...(await archive.folderMailboxIds(account.id)),
  ];
  const isForeign =
    mailboxIds.length > 0
      ? mailboxIds.some((mailboxId) => !matchesMailboxIdentity(account, mailboxId))
      : await hasMessages();
  return isForeign
    ? 'Настройки IMAP отличаются от настроек сохранённого архива. Прежняя копия сохранена.'
    : undefined;
}
