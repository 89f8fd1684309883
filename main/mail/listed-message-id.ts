/** The id of a listed message. Three fields joined by colons, so that no colon of a path may stay. */
export function listedMessageId(accountId: string, folder: string, uid: number): string {
  // A lone surrogate of a damaged folder name can't be encoded and would fail the whole listing.
  return `${accountId}:${encodeURIComponent(folder.toWellFormed())}:${uid}`;
}
