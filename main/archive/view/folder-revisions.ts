/** Numbers the snapshots of folders, so that an older snapshot can't overwrite the changes of a newer one. */
export class FolderRevisions {
  readonly #byFolder = new Map<string, number>();
  #last = 0;

  /** Call this before requesting a snapshot. */
  next(): number {
    this.#last += 1;
    return this.#last;
  }

  isCurrent(accountId: string, folder: string, revision: number): boolean {
    return (this.#byFolder.get(key(accountId, folder)) ?? 0) <= revision;
  }

  record(accountId: string, folder: string, revision: number): void {
    this.#byFolder.set(key(accountId, folder), revision);
  }
}

function key(accountId: string, folder: string): string {
  return JSON.stringify([accountId, folder]);
}
