/** Tells which of two pictures of a folder is the newer one. Only the newer may change its copy. */
export class FolderRevisions {
  readonly #byFolder = new Map<string, number>();
  #last = 0;

  /** Taken when a picture begins to be made. */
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
