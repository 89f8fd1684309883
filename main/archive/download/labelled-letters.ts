import type { ArchiveSummary } from '../../mail/mail-provider.ts';
import type { MailArchive } from '../store/mail-archive.ts';
import type { FoundLetter } from './folder-scan.ts';

/**
 * Gmail lists a letter in a folder for each of its labels and once more in "Вся почта", under one lasting id. Finds the copy
 * that another folder has already brought.
 */
export async function findLabelledLetter(
  archive: Pick<MailArchive, 'findCopies' | 'openRawWithSize'>,
  { accountId, emailId, size }: ArchiveSummary,
): Promise<FoundLetter | null> {
  if (!emailId) return null;
  for (const same of await archive.findCopies(accountId, emailId)) {
    const copy = await archive.openRawWithSize(same);
    if (copy?.size === size) return { ...copy, preview: same.preview };
    copy?.stream.destroy();
  }
  return null;
}
