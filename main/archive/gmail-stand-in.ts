import type { MailAccount } from '../../shared/accounts/account.ts';
import type { ArchiveSummary } from '../mail/mail-provider.ts';
import type { ProfileDocument, ProfileStore } from '../profile/profile-document.ts';
import { isCarriedTo } from './carried-copies.ts';
import type { FoundLetter } from './download/folder-scan.ts';
import type { MailArchive } from './store/mail-archive.ts';

type Dependencies = Pick<ProfileStore, 'load' | 'mutate'> & { gmailArchive: MailArchive };

/** Whether the mailbox still has a copy from when it was read over the Gmail interface, and none that is whole since. */
export function hasStandIn({ accounts, carriedCopies }: ProfileDocument, accountId: string): boolean {
  const carried = carriedCopies?.[accountId];
  if (carried?.gmail !== 'stands in') return false;
  return accounts.some((account) => account.id === accountId && isCarriedTo(account, carried));
}

/**
 * Over its own interface Gmail has other folders and numbers than over IMAP. When a mailbox that was read that way signs in
 * here, its copy stands in for the mail server until the copy over IMAP is whole, which takes the letters from there.
 */
export function createGmailStandIn({ load, mutate, gmailArchive }: Dependencies) {
  /** False when the mailbox has gone back to the Gmail interface meanwhile, and needs the copy. */
  const noteGmail = (accountId: string, gmail: 'left over' | undefined) =>
    mutate(({ carriedCopies }) => {
      const carried = carriedCopies?.[accountId];
      if (!carried?.gmail) return false;
      if (gmail) carried.gmail = gmail;
      else delete carried.gmail;
      return true;
    });

  return {
    /** The same letter as the mail server lists it, if it is stored. */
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

    /** The copy over IMAP is whole. */
    async end({ id }: MailAccount): Promise<void> {
      const { carriedCopies } = await load();
      if (!carriedCopies?.[id]?.gmail) return;
      // Nobody may see it while it is being deleted, and a crash must not leave the rest for ever.
      if (!(await noteGmail(id, 'left over'))) return;
      // Should the mailbox go back to the Gmail interface meanwhile, what is left of the copy is compared letter by letter.
      await gmailArchive.setSyncCheckpoint(id, null);
      await gmailArchive.removeAccount(id);
      await noteGmail(id, undefined);
    },
  };
}

/** IMAP tells the number in decimal digits. */
export function gmailId(emailId = ''): string | undefined {
  return /^\d+$/.test(emailId) ? BigInt(emailId).toString(16) : undefined;
}
