import { isManagedGmail, type MailAccount } from '../../shared/accounts/account.ts';
import type { MailFolder } from '../../shared/mail/folder.ts';
import type { MessageRef, MessageSummary } from '../../shared/mail/message.ts';
import { mailError } from '../kit/mail-error.ts';
import type { MailAccess } from '../mail/access/mail-access.ts';
import type { ProfileDocument, ProfileStore } from '../profile/profile-document.ts';
import { withCarriedCopies } from './carried-copies.ts';
import { createMailArchiveSync } from './download/mail-archive-sync.ts';
import { createFormerImapCopy } from './former-imap-copy.ts';
import type { GmailArchiveSource } from './gmail/archive-source.ts';
import { createGmailArchiveSync } from './gmail/gmail-archive-sync.ts';
import { createJointSync } from './joint-sync.ts';
import { returnedLetters } from './returned-letters.ts';
import type { MailArchive } from './store/mail-archive.ts';
import { createMailArchiveAccess } from './store/mail-archive-access.ts';
import { createUserFirst } from './user-first.ts';
import { localCatalog } from './view/archive-trust.ts';
import { archivedFolder } from './view/archived-folders.ts';
import { createMailArchiveView } from './view/mail-archive-view.ts';

type Dependencies = Pick<ProfileStore, 'load'> & {
  /** Returns the stored profile; undefined until it has been read. */
  current: () => ProfileDocument | undefined;
  archive: MailArchive;
  /** For connected Gmail mailboxes. */
  gmailArchive: MailArchive;
  gmail: GmailArchiveSource;
  remoteMail: MailAccess;
  archiveChanged: () => void;
};

export type LocalArchive = ReturnType<typeof createLocalArchive>;

/** The local copy of all mail: its download, and reading mail through it. */
export function createLocalArchive(dependencies: Dependencies) {
  const { load, current, gmailArchive, gmail, remoteMail, archiveChanged } = dependencies;
  const imapArchive = withCarriedCopies(dependencies.archive, load);
  const formerCopy = createFormerImapCopy({ imapArchive, gmailArchive, gmail });
  const userFirst = createUserFirst(remoteMail);
  const shared = {
    myTurn: userFirst.myTurn,
    loadPaused: async () => (await load()).mailArchivePaused === true,
    describeError: mailError,
    onChange: archiveChanged,
  };
  const sync = createJointSync({
    imap: createMailArchiveSync({
      ...shared,
      archive: imapArchive,
      mail: remoteMail,
      loadAccounts: async () => (await load()).accounts.filter((account) => !isManagedGmail(account)),
    }),
    gmail: createGmailArchiveSync({
      ...shared,
      archive: gmailArchive,
      mail: gmail,
      loadAccounts: async () => (await load()).accounts.filter(isManagedGmail),
      formerCopy,
    }),
    isManagedGmail: (accountId) => hasManagedGmail(current(), accountId),
  });
  const archive = createMailArchiveAccess({
    imapArchive,
    gmailArchive,
    isManagedGmail: async (accountId) => hasManagedGmail(await load(), accountId),
  });

  /**
   * Deletes the copies made through Gmail's API of mailboxes that are now read over IMAP, with other folders and UIDs.
   * If the program ends meanwhile, the next start continues.
   */
  async function removeFormerGmailCopies(): Promise<void> {
    const { accounts } = await load();
    const { byAccount } = await gmailArchive.storageUsage();
    for (const account of accounts) {
      if (isManagedGmail(account) || !(account.id in byAccount)) continue;
      // If the mailbox returns to Gmail's API meanwhile, the missing checkpoint has what is left compared.
      await gmailArchive.setSyncCheckpoint(account.id, null);
      await gmailArchive.removeAccount(account.id);
    }
  }

  return {
    sync: {
      ...sync,
      start() {
        sync.start();
        removeFormerGmailCopies().catch(() => {});
      },
      connectionChanged(accountId: string, wasOrIsGmail: boolean) {
        sync.connectionChanged(accountId, wasOrIsGmail);
        if (wasOrIsGmail) removeFormerGmailCopies().catch(() => {});
      },
      async removeAccount(accountId: string) {
        await sync.removeAccount(accountId);
        // An unreadable archive may hold letters of other mailboxes that no longer exist on any server. It is kept
        // until the last account is removed.
        if (hasMailboxes(await load())) return;
        await Promise.all([imapArchive, gmailArchive].map((archive) => archive.removeUnreadable()));
      },
    },
    mail: createMailArchiveView({
      archive,
      sync,
      remoteMail: userFirst.askedMail,
      loadPaused: shared.loadPaused,
      onChange: archiveChanged,
    }),

    /** Returns the stored folders of the account's mailbox; empty if there are none. */
    async folders(account: MailAccount): Promise<MailFolder[]> {
      return ((await localCatalog({ archive, sync }, account)) ?? []).map(archivedFolder);
    },
    summary: (ref: MessageRef) => archive.get(ref),
    returnedLetters: (account: MailAccount, letters: readonly MessageSummary[]) =>
      returnedLetters({ archive, sync }, remoteMail, account, letters),
    findPresentPlace: formerCopy.findPresentPlace,

    async stop(): Promise<void> {
      await sync.stop();
      // If one archive fails to close, the other is still closed properly.
      await Promise.allSettled([imapArchive.close(), gmailArchive.close()]);
    },
  };
}

/** Also counts the accounts of other users of this computer, whose profiles are set aside. */
function hasMailboxes({ accounts, savedSyncProfiles = {} }: ProfileDocument): boolean {
  return (
    accounts.length > 0 || Object.values(savedSyncProfiles).some((parked) => parked.accounts?.length > 0)
  );
}

function hasManagedGmail(profile: ProfileDocument | undefined, accountId: string): boolean {
  return profile?.accounts.some((account) => account.id === accountId && isManagedGmail(account)) === true;
}
