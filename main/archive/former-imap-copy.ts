import { isManagedGmail, type MailAccount } from '../../shared/accounts/account.ts';
import { type MessageRef, type MessageSummary, messagePlace } from '../../shared/mail/message.ts';
import { reminderMailbox } from '../accounts/mailbox-identity.ts';
import { isPresentNumber } from '../changes/numbering.ts';
import { remindersOf } from '../changes/reminder-places.ts';
import type { ProfileDocument, ProfileStore } from '../profile/profile-document.ts';
import type { GmailArchiveSource } from './gmail/archive-source.ts';
import type { ArchivedRef, MailArchive, RawLetter } from './store/mail-archive.ts';
import { matchesArchiveMailbox } from './view/archive-trust.ts';

type Dependencies = Pick<ProfileStore, 'load'> & {
  imapArchive: MailArchive;
  gmail: Pick<GmailArchiveSource, 'archiveCatalog' | 'archiveInspect'>;
};

/**
 * The copy of a Gmail mailbox that was made over IMAP, before the mailbox was connected through the sync service. The
 * new copy uses Gmail's API and its own UIDs, but takes the letters from this one.
 */
export function createFormerImapCopy({ load, imapArchive, gmail }: Dependencies) {
  async function statesOf(account: MailAccount) {
    const folders = (await imapArchive.getFolders(account.id)) ?? [];
    const isOwn = folders.every(({ mailboxId }) => matchesArchiveMailbox(account, { mailboxId }));
    if (!isOwn) return [];
    const states = await Promise.all(
      folders.map(async ({ path }) => ({ path, state: await imapArchive.getFolder(account.id, path) })),
    );
    return states.flatMap(({ path, state }) => (state ? [{ path, state }] : []));
  }

  /** Returns true if pending reminders still need this copy to find their letters. */
  async function isNeeded(account: MailAccount): Promise<boolean> {
    const refs = remindedPlaces(await load(), account);
    const letters = await Promise.all(refs.map((ref) => imapArchive.get(ref)));
    return letters.some((letter) => gmailId(letter?.emailId) !== undefined);
  }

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
      // The letter no longer exists in Gmail. Without its copy, no reminder looks for it again or keeps this archive.
      if (letter && places.length === 0) await imapArchive.remove(former);
      return places.find(({ folder }) => folder === former.folder) ?? places[0];
    },

    /** Deletes this copy when the new one is complete and no reminder needs it any more. */
    async endAfter(account: MailAccount, isWhole: () => Promise<boolean>): Promise<void> {
      const { id } = account;
      const states = await statesOf(account);
      if (states.length === 0 || !(await isWhole()) || (await isNeeded(account))) return;
      // If the program ends during the deletion, the remaining part must not count as a complete copy.
      for (const { path, state } of states) {
        await imapArchive.setFolder(id, path, { ...state, uidValidity: '0', ready: false });
      }
      await imapArchive.removeAccount(id);
    },
  };
}

/** Returns the letters of pending reminders that still refer to their IMAP places. */
function remindedPlaces(profile: ProfileDocument, account: MailAccount): ArchivedRef[] {
  const mailbox = reminderMailbox(account);
  return remindersOf(profile)
    .filter(
      ({ status, locator, mailboxIdentity }) =>
        status === 'pending' &&
        locator.connectionId === account.id &&
        mailboxIdentity === mailbox &&
        !isPresentNumber(account, locator),
    )
    .map(({ locator }) => ({ accountId: account.id, ...messagePlace(locator) }));
}

/** Converts the id that IMAP returns as a decimal number to the form of Gmail's API. */
function gmailId(emailId = ''): string | undefined {
  return /^\d+$/.test(emailId) ? BigInt(emailId).toString(16) : undefined;
}
