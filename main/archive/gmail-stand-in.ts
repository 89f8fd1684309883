import type { MailAccount } from '../../shared/accounts/account.ts';
import type { ArchiveSummary } from '../mail/mail-provider.ts';
import type { ProfileDocument, ProfileStore } from '../profile/profile-document.ts';
import { isCarriedTo } from './carried-copies.ts';
import type { FoundLetter } from './download/folder-scan.ts';
import type { MailArchive } from './store/mail-archive.ts';

type Dependencies = Pick<ProfileStore, 'load' | 'mutate'> & { gmailArchive: MailArchive };

/** Returns true if the mailbox still has a copy made through Gmail's API and no complete one over IMAP yet. */
export function hasStandIn({ accounts, carriedCopies }: ProfileDocument, accountId: string): boolean {
  const carried = carriedCopies?.[accountId];
  if (carried?.gmail !== 'stands in') return false;
  return accounts.some((account) => account.id === accountId && isCarriedTo(account, carried));
}

/**
 * Gmail's API has other folders and UIDs than IMAP. When such a mailbox is signed in to directly, its old copy is
 * used for reading until the copy over IMAP is complete. The new copy takes the letters from the old one.
 */
export function createGmailStandIn({ load, mutate, gmailArchive }: Dependencies) {
  /** Returns false if the mailbox is read through Gmail's API again and needs the copy. */
  const noteGmail = (accountId: string, gmail: 'left over' | undefined) =>
    mutate(({ carriedCopies }) => {
      const carried = carriedCopies?.[accountId];
      if (!carried?.gmail) return false;
      if (gmail) carried.gmail = gmail;
      else delete carried.gmail;
      return true;
    });

  return {
    /** Returns the stored copy of a letter listed by the mail server. */
    async find({ id }: MailAccount, listed: ArchiveSummary): Promise<FoundLetter | null> {
      const { emailId = '', messageId, size } = listed;
      if (emailId === '' || messageId === '' || !hasStandIn(await load(), id)) return null;
      const folders = (await gmailArchive.getFolders(id)) ?? [];
      const state = folders[0] && (await gmailArchive.getFolder(id, folders[0].path));
      if (!state) return null;
      const { uidValidity } = state;
      const scopes = folders.map(({ path }) => ({ path, uidValidity }));
      const { messages } = await gmailArchive.findLinked(id, [messageId], scopes);
      const same = messages.find((message) => message.emailId === gmailId(emailId));
      if (!same) return null;
      const copy = await gmailArchive.openRawWithSize(same);
      if (copy?.size === size) return { ...copy, preview: same.preview };
      copy?.stream.destroy();
      return null;
    },

    /** Deletes the old copy when the copy over IMAP is complete. */
    async end({ id }: MailAccount): Promise<void> {
      const { carriedCopies } = await load();
      if (!carriedCopies?.[id]?.gmail) return;
      // Marked first, so that a half-deleted copy isn't read and the deletion continues after a crash.
      if (!(await noteGmail(id, 'left over'))) return;
      // If the mailbox returns to Gmail's API in the meantime, the missing checkpoint causes a complete comparison.
      await gmailArchive.setSyncCheckpoint(id, null);
      await gmailArchive.removeAccount(id);
      await noteGmail(id, undefined);
    },
  };
}

/** Converts the id that IMAP returns as a decimal number to the form of Gmail's API. */
export function gmailId(emailId = ''): string | undefined {
  return /^\d+$/.test(emailId) ? BigInt(emailId).toString(16) : undefined;
}
