import { ArchiveDiskLowError, isDiskFull } from '../store/archive-error.ts';

/** Nothing is downloaded until there is more room. */
export type DiskPause<Job> = {
  /** The job that ran out of room; absent when there was too little before any began. */
  job?: Job;
  minFreeBytes: number;
  /** It ends by itself as soon as so much is free. */
  waitForSpace: boolean;
};

/** How many bytes a step that failed for want of room needs free: 0 when that isn't known, undefined for any other failure. */
export function missingSpace(error: unknown): number | undefined {
  if (error instanceof ArchiveDiskLowError) return error.requiredFreeBytes ?? 0;
  return isDiskFull(error) ? 0 : undefined;
}
