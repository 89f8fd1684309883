import { isManagedGmail, type MailAccount } from '../../shared/accounts/account.ts';
import type { MessageRef, MessageSummary } from '../../shared/mail/message.ts';
import type { GmailArchiveSource } from './gmail/archive-source.ts';
import { isCompleteFolder } from './store/archive-folder-state.ts';
import type { MailArchive, RawLetter } from './store/mail-archive.ts';

type Dependencies = {
  imapArchive: MailArchive;
  gmailArchive: MailArchive;
  gmail: Pick<GmailArchiveSource, 'archiveCatalog' | 'archiveInspect'>;
};

/**
 * The copy of a Gmail mailbox that was made over IMAP, before the mailbox was connected through the sync service. The
 * new copy uses Gmail's API and its own UIDs, but takes the letters from this one.
 */
export function createFormerImapCopy({ imapArchive, gmailArchive, gmail }: Dependencies) {
  return {
    /** Returns a function that finds the stored copy of a letter listed by Gmail. */
    lettersOf({ id }: MailAccount): (listed: MessageSummary) => Promise<RawLetter | null> {
      return async (listed) => {
        if (!listed.emailId) return null;
        const emailId = BigInt(`0x${listed.emailId}`).toString();
        const [copy] = await imapArchive.findCopies(id, [{ ...listed, emailId }]);
        return copy ? imapArchive.openRawWithSize(copy) : null;
      };
    },

    /** Returns the current place in Gmail of a letter that was stored under its IMAP place. */
    async findPresentPlace(
      account: MailAccount,
      former: MessageRef,
      signal?: AbortSignal,
    ): Promise<MessageSummary | undefined> {
      const stored = isManagedGmail(account) ? await imapArchive.get(former) : null;
      const emailId = gmailId(stored?.emailId);
      if (emailId === undefined) return undefined;
      const { labels } = await gmail.archiveCatalog(account, signal);
      const [letter] = await gmail.archiveInspect(account, { ids: [emailId], labels }, signal);
      const places = letter?.messages ?? [];
      return places.find(({ folder }) => folder === former.folder) ?? places[0];
    },

    /** Deletes this copy if the new one is complete. */
    async endIfReplaced({ id }: MailAccount): Promise<void> {
      if (!(id in (await imapArchive.storageUsage()).byAccount)) return;
      const folders = (await gmailArchive.getFolders(id)) ?? [];
      const paths = folders.map(({ path }) => path);
      const states = await gmailArchive.getFolderStates(id, paths);
      // Letters that are too large for the Gmail copy are in neither.
      const isWhole = states.every(
        (state) =>
          state && isCompleteFolder({ ...state, failed: state.failed.filter(({ emailId }) => emailId) }),
      );
      if (folders.length > 0 && isWhole) await imapArchive.removeAccount(id);
    },
  };
}

/** Converts the id that IMAP returns as a decimal number to the form of Gmail's API. */
function gmailId(emailId = ''): string | undefined {
  return /^\d+$/.test(emailId) ? BigInt(emailId).toString(16) : undefined;
}
