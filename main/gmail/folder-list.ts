/*
 * Finds the Gmail folder for a name and keeps the label list of each mailbox for 20 seconds, so
 * that a run of operations needs one request. Callers of the same list share its cache.
 */
import type { MailAccount } from '../../shared/accounts/account.ts';
import { isFolderPath } from '../../shared/mail/message.ts';
import { isPauseOver } from '../kit/waiting/pause-over.ts';
import { folderMissing, gmailError, invalidResponse } from './gmail-errors.ts';
import { allMail, foldersOf, type GmailFolder, systemFolder } from './gmail-folders.ts';
import type { GmailOperation } from './gmail-operation.ts';

const KEPT_MS = 20_000;
const MAX_MAILBOXES = 100;

type Asker = Pick<GmailOperation, 'account' | 'ask'>;
export type FolderList = ReturnType<typeof createFolderList>;

/** Caches the folders of each mailbox for a limited time. */
export function createFolderList() {
  const known = new Map<string, { folders: readonly GmailFolder[]; expiresAt: number }>();
  // Accounts with the same connection share an entry; without a connection the account's own id
  // serves.
  const keyOf = ({ id, cloudConnection }: MailAccount) => cloudConnection?.id ?? id;

  const list = {
    /** The system folders, then the user's own in Gmail's order. */
    async read({ account, ask }: Asker): Promise<readonly GmailFolder[]> {
      const kept = known.get(keyOf(account));
      if (kept && !isPauseOver(kept.expiresAt, KEPT_MS)) return kept.folders;
      const { labels } = await ask('/labels', { query: { fields: 'labels(id,name,type)' } });
      // Thrown before anything is stored, so a bad reply isn't kept for the next caller.
      if (!Array.isArray(labels)) throw invalidResponse();
      const folders = foldersOf(labels);
      // Dropping the whole cache is enough to bound it, since a lost entry costs one request.
      if (known.size >= MAX_MAILBOXES) known.clear();
      known.set(keyOf(account), { folders, expiresAt: Date.now() + KEPT_MS });
      return folders;
    },

    readAnew(asker: Asker): Promise<readonly GmailFolder[]> {
      list.forget(asker.account);
      return list.read(asker);
    },

    forget(account: MailAccount): void {
      known.delete(keyOf(account));
    },

    /** The folder with this name. Gmail is asked only for the user's own labels. */
    async find(asker: Asker, name = 'INBOX', exact = false): Promise<GmailFolder> {
      if (!isFolderPath(name)) throw gmailError('Некорректная почтовая папка.');
      if (name === allMail.path) return allMail;
      // A system folder wins over a label of the same name. `exact` concerns system names; the
      // user's own must match to the letter.
      const folder = systemFolder(name, exact) ?? (await list.read(asker)).find(({ path }) => path === name);
      if (!folder) throw folderMissing();
      return folder;
    },
  };
  return list;
}
