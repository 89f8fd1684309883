import { writeFile } from 'node:fs/promises';

/** Browsers add the same mark. Windows then warns before starting a downloaded program. */
const FROM_INTERNET = '[ZoneTransfer]\r\nZoneId=3\r\n';

/**
 * Marks a received file as downloaded. Windows can't do that on every disk. macOS marks all files that the installed
 * program writes.
 */
export async function markReceivedFile(path: string): Promise<void> {
  if (process.platform === 'win32') await writeFile(`${path}:Zone.Identifier`, FROM_INTERNET).catch(() => {});
}
