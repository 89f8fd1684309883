import type { ArchiveSummary } from '../../mail/mail-provider.ts';
import type { MailArchive } from '../store/mail-archive.ts';
import type { FoundLetter } from './folder-scan.ts';

/**
 * Gmail lists a letter once for each of its labels and again in "Вся почта", always with the same id. Finds the copy
 * that was already downloaded for another folder.
 */
export async function findLabelledLetter(
  archive: Pick<MailArchive, 'findCopies' | 'openRawWithSize'>,
  listed: ArchiveSummary,
): Promise<FoundLetter | null> {
  const { accountId, size } = listed;
  for (const same of await archive.findCopies(accountId, listed)) {
    const copy = await archive.openRawWithSize(same);
    if (copy?.size === size) return { ...copy, preview: same.preview };
    copy?.stream.destroy();
  }
  return null;
}
