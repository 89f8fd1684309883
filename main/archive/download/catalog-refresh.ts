import { isManagedImap, type MailAccount } from '../../../shared/accounts/account.ts';
import { UserError } from '../../../shared/user-error.ts';
import { matchesMailboxIdentity } from '../../accounts/mailbox-identity.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import type { MailAccess } from '../../mail/access/mail-access.ts';
import { archiveMethodChanged, copyMark } from '../store/copy-mark.ts';
import type { MailArchive } from '../store/mail-archive.ts';
import type { ArchiveJobs } from './archive-jobs.ts';
import { intactRecord } from './intact-record.ts';
import { retainedImapArchiveProblem } from './retained-archive.ts';

type Dependencies = {
  archive: MailArchive;
  mail: Pick<MailAccess, 'listFolders'>;
  jobs: ArchiveJobs;
  onChange: () => void;
};

/** Reads the folder list of a mailbox and plans its folders. */
export async function refreshCatalog(
  { archive, mail, jobs, onChange }: Dependencies,
  account: MailAccount,
  signal: AbortSignal,
): Promise<void> {
  const { id } = account;
  const current = async <Value>(value: Promise<Value>) => {
    const settled = await value;
    signal.throwIfAborted();
    return settled;
  };
  let stored = (await current(intactRecord(archive.getFolders(id)))) ?? [];
  if (isManagedImap(account) || archiveMethodChanged(account)) {
    const problem = await current(retainedImapArchiveProblem(archive, account, stored));
    if (problem) {
      jobs.removeFolders(id);
      throw new UserError(problem);
    }
  }

  const listedAt = Date.now();
  const listed = await current(mail.listFolders(account, signal));
  // Every mailbox has an inbox. Accepting an empty list would delete the whole copy.
  if (listed.length === 0) throw new UserError('Почтовый сервер не прислал список папок.');
  const mark = copyMark(account);
  const live = listed.map(({ version: _, ...folder }) => ({ ...folder, ...mark }));

  if (stored.some(({ mailboxId }) => !matchesMailboxIdentity(account, mailboxId))) {
    await current(archive.removeAccount(id));
    jobs.removeFolders(id);
    stored = [];
  }
  const paths = new Set(live.map(({ path }) => path));
  for (const { path } of stored) if (!paths.has(path)) jobs.removeFolder(id, path);
  await current(archive.replaceFolders(id, live));
  jobs.addFolders(id, [...paths]);
  jobs.noteListed(id, listed, listedAt);
  if (!sameJson(stored, live)) onChange();
}
