import { isManagedGmail, type MailAccount } from '../../shared/accounts/account.ts';
import type { MailFolder } from '../../shared/mail/folder.ts';
import type { MessageRef } from '../../shared/mail/message.ts';
import { mailError } from '../kit/mail-error.ts';
import type { MailProvider } from '../mail/mail-provider.ts';
import type { ProfileStore } from '../profile/profile-document.ts';
import { createMailArchiveSync } from './download/mail-archive-sync.ts';
import type { MailArchive } from './store/mail-archive.ts';
import { createUserFirst } from './user-first.ts';
import { localCatalog } from './view/archive-trust.ts';
import { archivedFolder } from './view/archived-folders.ts';
import { createMailArchiveView } from './view/mail-archive-view.ts';

type Dependencies = Pick<ProfileStore, 'load'> & {
  archive: MailArchive;
  /** The mail servers of all accounts. */
  mail: MailProvider;
  archiveChanged: () => void;
};

export type LocalArchive = ReturnType<typeof createLocalArchive>;

/** The local copy of all mail: its download, and the mail as it is read through it. */
export function createLocalArchive({ load, archive, mail, archiveChanged }: Dependencies) {
  const userFirst = createUserFirst(mail);
  const sync = createMailArchiveSync({
    archive,
    mail,
    myTurn: userFirst.myTurn,
    loadAccounts: async () => (await load()).accounts.filter((account) => !isManagedGmail(account)),
    loadPaused: async () => (await load()).mailArchivePaused === true,
    describeError: mailError,
    onChange: archiveChanged,
  });
  return {
    sync,
    mail: createMailArchiveView({ archive, sync, mail: userFirst.mail, onChange: archiveChanged }),

    /** The stored folders of the account's mailbox; empty when there are none. */
    async folders(account: MailAccount): Promise<MailFolder[]> {
      return ((await localCatalog({ archive, sync }, account)) ?? []).map(archivedFolder);
    },
    summary: (ref: MessageRef) => archive.get(ref),

    async stop(): Promise<void> {
      await sync.stop();
      await archive.close();
    },
  };
}
