import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { ArchiveAccountStatus } from '../../../shared/archive/operations.ts';
import { isCompleteFolder } from '../store/archive-folder-state.ts';
import type { MailArchive } from '../store/mail-archive.ts';
import type { ArchiveJobs } from './archive-jobs.ts';
import { retainedArchiveProblem } from './retained-archive.ts';

type Dependencies = {
  archive: MailArchive;
  jobs: ArchiveJobs;
  describeError: (error: unknown) => string;
};

/** How much of an account is on this computer and, if its download doesn't go on, why. */
export async function archiveStatus(
  { archive, jobs, describeError }: Dependencies,
  account: MailAccount,
  storedBytes: number | null,
): Promise<ArchiveAccountStatus> {
  const { id: accountId } = account;
  try {
    const [stored, downloaded] = await Promise.all([archive.getFolders(accountId), archive.count(accountId)]);
    const catalog = stored ?? [];
    const states = await Promise.all(catalog.map(({ path }) => archive.getFolder(accountId, path)));
    const folderJobs = jobs.folders(accountId);
    const error =
      (await retainedArchiveProblem(archive, account, catalog, downloaded)) ??
      jobs.catalog(accountId)?.error ??
      catalog.map(({ path }) => folderJobs.get(path)?.error).find((text) => text !== undefined) ??
      (states.some((state) => state?.failed.length)
        ? 'Не удалось полностью загрузить некоторые письма. Повторите синхронизацию архива.'
        : undefined);
    return {
      accountId,
      storedBytes,
      downloaded,
      folders: catalog.length,
      completedFolders: states.filter((state) => state && isCompleteFolder(state)).length,
      ...(error !== undefined && { error }),
    };
  } catch (error) {
    return {
      accountId,
      storedBytes,
      downloaded: 0,
      folders: 0,
      completedFolders: 0,
      error: describeError(error),
    };
  }
}
