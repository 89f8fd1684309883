import { writeFile } from 'node:fs/promises';

/** The mark that browsers leave, too: with it Windows warns before it starts a program that came from outside. */
const FROM_INTERNET = '[ZoneTransfer]\r\nZoneId=3\r\n';

/** Only Windows keeps such marks beside a file's content, and not on every disk. */
export async function markReceivedFile(path: string): Promise<void> {
  if (process.platform === 'win32') await writeFile(`${path}:Zone.Identifier`, FROM_INTERNET).catch(() => {});
}
