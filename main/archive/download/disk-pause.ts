import { ArchiveDiskLowError, isDiskFull } from '../store/archive-error.ts';

/** The download is paused until more disk space is free. */
export type DiskPause<Job> = {
  /** The job that ran out of space. Absent if there was too little before any job started. */
  job?: Job;
  minFreeBytes: number;
  /** Whether the pause ends by itself once `minFreeBytes` are free. */
  waitForSpace: boolean;
};

/** The free bytes needed by a step that failed for lack of disk space: 0 if unknown, undefined for any other failure. */
export function missingSpace(error: unknown): number | undefined {
  if (error instanceof ArchiveDiskLowError) return error.requiredFreeBytes ?? 0;
  return isDiskFull(error) ? 0 : undefined;
}
