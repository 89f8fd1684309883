import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { ArchiveAccountStatus, MailArchiveStatus } from '../../../shared/archive/operations.ts';
import type { ArchiveFolderEntry } from '../store/archive-folder-entry.ts';
import { type ArchiveFolderState, isCompleteFolder } from '../store/archive-folder-state.ts';
import { type MailArchive, MIN_FREE_BYTES } from '../store/mail-archive.ts';
import type { DiskPause } from './disk-pause.ts';

type Download = {
  archive: MailArchive;
  accounts: readonly MailAccount[];
  diskPause: DiskPause<unknown> | undefined;
  isPaused: boolean;
  isRunning: () => boolean;
  /** Continues the download at once after disk space has become free. */
  resume: () => void;
  accountStatus: (account: MailAccount, storedBytes: number | null) => Promise<ArchiveAccountStatus>;
};

export async function downloadStatus(download: Download): Promise<MailArchiveStatus> {
  const { archive, accounts, diskPause, isPaused, isRunning, resume, accountStatus } = download;
  const usage = await archive
    .storageUsage()
    .catch(async () => ({ freeBytes: await archive.freeSpaceBytes(), totalBytes: null, byAccount: null }));
  const { freeBytes, totalBytes, byAccount } = usage;
  const minFreeBytes = diskPause?.minFreeBytes ?? MIN_FREE_BYTES;
  const hasSpace = freeBytes !== null && freeBytes >= minFreeBytes;
  const diskLow = diskPause !== undefined || (freeBytes !== null && !hasSpace);
  if (!isPaused && diskPause?.waitForSpace && hasSpace) resume();
  return {
    enabled: true,
    running: isRunning() && !isPaused && !diskLow,
    paused: isPaused,
    diskLow,
    totalBytes,
    freeBytes,
    minFreeBytes,
    accounts: await Promise.all(
      accounts.map((account) => accountStatus(account, byAccount && (byAccount[account.id] ?? 0))),
    ),
  };
}

export type StoredCopy = {
  folders: readonly ArchiveFolderEntry[];
  states: readonly (ArchiveFolderState | null)[];
  downloaded: number;
};

type Dependencies = {
  archive: MailArchive;
  describeError: (error: unknown) => string;
  /** Explains why the download has stopped, unless only some letters failed. */
  problemOf: (account: MailAccount, copy: StoredCopy) => Promise<string | undefined>;
};

/** How much of an account is stored locally and, if its download has stopped, the reason. */
export async function archiveStatus(
  { archive, describeError, problemOf }: Dependencies,
  account: MailAccount,
  storedBytes: number | null,
): Promise<ArchiveAccountStatus> {
  const { id: accountId } = account;
  try {
    const [stored, downloaded] = await Promise.all([archive.getFolders(accountId), archive.count(accountId)]);
    const folders = stored ?? [];
    const states = await archive.getFolderStates(
      accountId,
      folders.map(({ path }) => path),
    );
    const error =
      (await problemOf(account, { folders, states, downloaded })) ??
      (states.some((state) => state?.failed.length)
        ? 'Не удалось полностью загрузить некоторые письма. Повторите синхронизацию архива.'
        : undefined);
    return {
      accountId,
      storedBytes,
      downloaded,
      folders: folders.length,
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
