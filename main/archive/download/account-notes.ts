import type { MailArchive } from '../store/mail-archive.ts';
import { intactRecord } from './intact-record.ts';

/** Data about an account that must survive a restart, besides its folders. */
type AccountNote = {
  /** Folders that the server no longer lists. Their letters may still be needed under a new folder name. */
  removedFolders?: string[];
  /** The bytes downloaded in each of the last hours. The keys are hours since 1970. */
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
