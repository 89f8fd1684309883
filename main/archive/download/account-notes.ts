import type { MailArchive } from '../store/mail-archive.ts';
import { intactRecord } from './intact-record.ts';

/** What the download has to remember of an account beside its folders, also after a restart. */
export type AccountNote = {
  /** Folders that the server no longer lists, while their letters may still be needed. */
  removedFolders?: string[];
  /** The bytes of letters downloaded in each of the last hours, by the number of the hour since 1970. */
  traffic?: Record<string, number>;
};
export type AccountNotes = ReturnType<typeof createAccountNotes>;

export function createAccountNotes(archive: Pick<MailArchive, 'getSyncCheckpoint' | 'setSyncCheckpoint'>) {
  const known = new Map<string, AccountNote>();

  async function read(accountId: string): Promise<AccountNote> {
    if (!known.has(accountId)) {
      const stored = (await intactRecord(archive.getSyncCheckpoint(accountId))) as AccountNote | null;
      if (!known.has(accountId)) known.set(accountId, stored ?? {});
    }
    return known.get(accountId) ?? {};
  }

  return {
    read,
    async change(accountId: string, change: AccountNote): Promise<void> {
      const note = { ...(await read(accountId)), ...change };
      known.set(accountId, note);
      await archive.setSyncCheckpoint(accountId, note);
    },
    forget(accountId: string): void {
      known.delete(accountId);
    },
  };
}
