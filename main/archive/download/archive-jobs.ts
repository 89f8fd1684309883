import { isDeepStrictEqual } from 'node:util';
import { isInbox } from '../../../shared/mail/folder.ts';
import type { ListedFolder, ListedVersion } from '../../mail/mail-provider.ts';
import { type DownloadJob, newDownloadJob } from './download-scheduler.ts';

/** The folder list of an account or, with a path, one step through a folder. */
export type ArchiveJob = DownloadJob & {
  readonly path?: string;
  /** Messages of the folder whose copies were damaged. */
  wanted: number[];
  /** The folder as the last list told it. */
  listed?: ListedVersion | undefined;
  /** Others than the download have changed the copy, perhaps to what an older answer of the server said. */
  wasTouched?: boolean;
  /** Since the start of the program it has been compared with the server to its end. */
  isWhole?: boolean;
  /** When the server was asked for the folder list that is stored, by `Date.now()`. */
  listedAt?: number;
};

/** All that there is to do, in memory only. */
export class ArchiveJobs {
  readonly #catalogs = new Map<string, ArchiveJob>();
  readonly #folders = new Map<string, Map<string, ArchiveJob>>();

  catalog(accountId: string): ArchiveJob | undefined {
    return this.#catalogs.get(accountId);
  }

  /** The folder jobs of an account by path. */
  folders(accountId: string): ReadonlyMap<string, ArchiveJob> {
    return this.#folders.get(accountId) ?? new Map();
  }

  accountIds(): string[] {
    return [...this.#catalogs.keys()];
  }

  addAccount(accountId: string): void {
    if (!this.#catalogs.has(accountId)) this.#catalogs.set(accountId, newJob({ accountId }));
  }

  addFolders(accountId: string, paths: readonly string[]): void {
    const jobs = this.#folders.get(accountId) ?? new Map();
    this.#folders.set(accountId, jobs);
    for (const path of paths) if (!jobs.has(path)) jobs.set(path, newJob({ accountId, path }));
  }

  /** Folders that have changed since the last list are due at once; the others need not be opened. */
  noteListed(accountId: string, folders: readonly ListedFolder[], listedAt: number): void {
    const catalog = this.#catalogs.get(accountId);
    if (catalog) catalog.listedAt = listedAt;
    for (const { path, version } of folders) {
      const job = this.#folders.get(accountId)?.get(path);
      if (!job) continue;
      if (version && job.listed && !isDeepStrictEqual(version, job.listed)) job.dueAt = 0;
      job.listed = version;
    }
  }

  removeFolder(accountId: string, path: string): void {
    this.#folders.get(accountId)?.delete(path);
  }

  removeFolders(accountId: string): void {
    this.#folders.delete(accountId);
  }

  removeAccount(accountId: string): void {
    this.#catalogs.delete(accountId);
    this.#folders.delete(accountId);
  }

  /** The jobs of all accounts, of one account, or of one of its folders. The folder list has to do with every folder. */
  matching(accountId?: string, path?: string): ArchiveJob[] {
    return this.#all().filter(
      (job) =>
        (accountId === undefined || job.accountId === accountId) &&
        (path === undefined || job.path === undefined || job.path === path),
    );
  }

  /** The job of those that `isIdle` accepts that is due first. A folder list goes before folders, the inbox before the others. */
  next(isIdle: (job: ArchiveJob) => boolean): ArchiveJob | undefined {
    // A server that doesn't answer for the folder list is not asked for every single folder as well.
    const runnable = this.#all().filter(
      (job) => isIdle(job) && (job.path === undefined || !this.#catalogs.get(job.accountId)?.error),
    );
    return runnable.reduce<ArchiveJob | undefined>(
      (first, job) => (first && comparePlaces(first, job) <= 0 ? first : job),
      undefined,
    );
  }

  #all(): ArchiveJob[] {
    return [...this.#catalogs.values(), ...[...this.#folders.values()].flatMap((jobs) => [...jobs.values()])];
  }
}

function newJob(place: { accountId: string; path?: string }): ArchiveJob {
  return { ...newDownloadJob(place.accountId), ...place, wanted: [] };
}

function comparePlaces(one: ArchiveJob, other: ArchiveJob): number {
  return one.dueAt - other.dueAt || jobPriority(one) - jobPriority(other);
}

function jobPriority({ path }: ArchiveJob): number {
  if (path === undefined) return 0;
  return isInbox(path) ? 1 : 2;
}
