import { isInbox } from '../../../shared/mail/folder.ts';
import type { FolderJob } from '../../changes/mail-mutation.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import type { ListedFolder, ListedVersion } from '../../mail/access/mail-access.ts';
import { type DownloadJob, newDownloadJob } from './download-scheduler.ts';

/** Reads the folder list of an account or, with `path`, does one step in a folder. */
export type ArchiveJob = DownloadJob & {
  readonly path?: string;
  /** UIDs of messages whose local copies were damaged. */
  wanted: number[];
  /** The folder's version in the last folder list. */
  listed?: ListedVersion | undefined;
  /** The copy was changed by something other than the download, possibly from an outdated server answer. */
  wasTouched?: boolean;
  /** Set once the whole folder has been compared with the server since the program started. */
  isWhole?: boolean;
  /** When the stored folder list was requested, by `Date.now()`. */
  listedAt?: number;
  /** The folder changes that the server has carried out since then. */
  changes?: readonly FolderJob[];
};

export class ArchiveJobs {
  readonly #catalogs = new Map<string, ArchiveJob>();
  readonly #folders = new Map<string, Map<string, ArchiveJob>>();

  catalog(accountId: string): ArchiveJob | undefined {
    return this.#catalogs.get(accountId);
  }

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

  /** Makes folders due at once if they have changed since the last list. The others need not be opened. */
  noteListed(accountId: string, folders: readonly ListedFolder[], listedAt: number): void {
    const catalog = this.#catalogs.get(accountId);
    // A folder change during the listing would have cancelled it.
    if (catalog) Object.assign(catalog, { listedAt, changes: [] });
    for (const { path, version } of folders) {
      const job = this.#folders.get(accountId)?.get(path);
      if (!job) continue;
      if (version && !sameJson(version, job.listed)) job.dueAt = 0;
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

  /** The jobs of all accounts, one account or one folder. A single folder also includes the account's folder list job. */
  matching(accountId?: string, path?: string): ArchiveJob[] {
    return this.#all().filter(
      (job) =>
        (accountId === undefined || job.accountId === accountId) &&
        (path === undefined || job.path === undefined || job.path === path),
    );
  }

  /** The job that is due first. Folder lists come before folders, and the inbox before other folders. */
  next(): ArchiveJob | undefined {
    // If reading the folder list has failed, the account's folders aren't tried either.
    const runnable = this.#all().filter(
      (job) => job.path === undefined || !this.#catalogs.get(job.accountId)?.error,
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
