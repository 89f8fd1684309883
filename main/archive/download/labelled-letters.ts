import type { ArchiveSummary } from '../../mail/mail-provider.ts';
import type { MailArchive } from '../store/mail-archive.ts';
import type { FoundLetter } from './folder-scan.ts';

/**
 * Gmail lists a letter in a folder for each of its labels and once more in "Вся почта", under one lasting id. Returns a
 * function that finds the copy which another folder has already brought.
 */
export function labelledLetters(archive: MailArchive, accountId: string) {
  let scopes: ReturnType<typeof storedFolders> | undefined;

  async function storedFolders() {
    const folders = (await archive.getFolders(accountId)) ?? [];
    const states = await Promise.all(
      folders.map(async ({ path }) => ({ path, state: await archive.getFolder(accountId, path) })),
    );
    return states.flatMap(({ path, state }) => (state ? [{ path, uidValidity: state.uidValidity }] : []));
  }

  return async ({ emailId, messageId, size }: ArchiveSummary): Promise<FoundLetter | null> => {
    if (!emailId || !messageId) return null;
    scopes ??= storedFolders();
    const { messages } = await archive.findLinked(accountId, [messageId], await scopes);
    for (const same of messages) {
      if (same.emailId !== emailId) continue;
      const copy = await archive.openRawWithSize(same);
      if (copy?.size === size) return { ...copy, preview: same.preview };
      copy?.stream.destroy();
    }
    return null;
  };
}
