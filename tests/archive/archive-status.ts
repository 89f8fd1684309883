import { vi } from 'vitest';
import type { MailArchiveWorker } from '../../main/archive/store/mail-archive-worker.ts';
import type { ArchiveAccountStatus } from '../../shared/archive/operations.ts';
import { isWholeCopy } from './whole-copy.ts';

/** Waits until the download reports the wanted status for every account, and returns it. */
export function statusWith(
  sync: Pick<MailArchiveWorker, 'status'>,
  isWanted: (account: ArchiveAccountStatus) => boolean,
) {
  return vi.waitUntil(async () => {
    const status = await sync.status();
    return status.accounts.every(isWanted) && status;
  });
}

export const wholeCopy = (sync: Pick<MailArchiveWorker, 'status'>) => statusWith(sync, isWholeCopy);
