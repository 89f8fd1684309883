import { vi } from 'vitest';
import type { MailArchiveWorker } from '../main/archive/store/mail-archive-worker.ts';

type AccountStatus = Awaited<ReturnType<MailArchiveWorker['status']>>['accounts'][number];

/** What a download says of itself as soon as it says this of every account. */
export function statusWith(
  sync: Pick<MailArchiveWorker, 'status'>,
  isWanted: (account: AccountStatus) => boolean,
) {
  return vi.waitUntil(async () => {
    const status = await sync.status();
    return status.accounts.every(isWanted) && status;
  });
}

export const wholeCopy = (sync: Pick<MailArchiveWorker, 'status'>) =>
  statusWith(sync, ({ folders, completedFolders }) => folders > 0 && folders === completedFolders);
