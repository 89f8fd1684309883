/** The id of a listed message: three fields joined by colons, so the path is encoded. */
export function listedMessageId(accountId: string, folder: string, uid: number): string {
  // A lone surrogate in a damaged folder name can't be encoded and would make the whole list fail.
  return `${accountId}:${encodeURIComponent(folder.toWellFormed())}:${uid}`;
}
