import { errorCode } from '../../../shared/user-error.ts';

/** Nothing is downloaded until there is more room. */
export type DiskPause<Job> = {
  /** The job that ran out of room; absent when there was too little before any began. */
  job?: Job;
  minFreeBytes: number;
  /** It ends by itself as soon as so much is free. */
  waitForSpace: boolean;
};

const SQLITE_FULL = 13;

/** How many bytes a step that failed for want of room needs free: 0 when that isn't known, undefined for any other failure. */
export function missingSpace(error: unknown): number | undefined {
  const { requiredFreeBytes, errcode } = (error ?? {}) as { requiredFreeBytes?: unknown; errcode?: unknown };
  const isFull =
    ['ARCHIVE_DISK_LOW', 'ENOSPC', 'SQLITE_FULL'].includes(errorCode(error) ?? '') ||
    (typeof errcode === 'number' && (errcode & 0xff) === SQLITE_FULL);
  if (!isFull) return undefined;
  return typeof requiredFreeBytes === 'number' && Number.isFinite(requiredFreeBytes) ? requiredFreeBytes : 0;
}
