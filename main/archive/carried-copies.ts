import type { MailAccount } from '../../shared/accounts/account.ts';
import { mailboxNames, matchesMailboxIdentity } from '../accounts/mailbox-identity.ts';
import { sameJson } from '../kit/input/json-document.ts';
import type { ProfileDocument, ProfileStore } from '../profile/profile-document.ts';
import { type CopyMark, copyMark } from './store/copy-mark.ts';
import type { MailArchive } from './store/mail-archive.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    /** By account id. */
    carriedCopies?: Record<string, CarriedCopy>;
  }
}

/** A copy kept after a new way to sign in to its mailbox: through the sync service or directly. */
type CarriedCopy = {
  mark: CopyMark;
  /** Earlier mailbox ids that may still mark folders of the copy. Their UIDs are the same. */
  names: string[];
};

/** Records that the account `after`, which replaces `before`, keeps its copy. */
export function carryCopy(profile: ProfileDocument, before: MailAccount, after: MailAccount): void {
  const mark = copyMark(after);
  if (sameJson(copyMark(before), mark)) return;
  const carried = profile.carriedCopies?.[before.id];
  // A different sign-in to the same mailbox doesn't change the mailbox.
  const earlier = carried && matchesMailboxIdentity(before, carried.mark.mailboxId) ? carried : undefined;
  const names = [...new Set([...(earlier?.names ?? []), ...mailboxNames(before), ...mailboxNames(after)])];
  profile.carriedCopies = { ...profile.carriedCopies, [after.id]: { mark, names } };
}

/**
 * Makes kept copies appear as copies of the account's current mailbox. The profile changes at once; the records in
 * the archive are only updated when they are next written.
 */
export function withCarriedCopies(archive: MailArchive, load: ProfileStore['load']): MailArchive {
  async function presentMark(accountId: string) {
    const { accounts, carriedCopies } = await load();
    const carried = carriedCopies?.[accountId];
    const account = carried && accounts.find(({ id }) => id === accountId);
    if (!account || !isCarriedTo(account, carried)) return undefined;
    return { mark: copyMark(account), names: new Set(carried.names) };
  }

  return {
    ...archive,
    async getFolders(accountId) {
      const [folders, present] = await Promise.all([archive.getFolders(accountId), presentMark(accountId)]);
      return folders && present ? folders.map((folder) => marked(folder, present)) : folders;
    },
    async getFolder(accountId, path) {
      const [state, present] = await Promise.all([
        archive.getFolder(accountId, path),
        presentMark(accountId),
      ]);
      return state && present ? marked(state, present) : state;
    },
    async getFolderStates(accountId, paths) {
      const [states, present] = await Promise.all([
        archive.getFolderStates(accountId, paths),
        presentMark(accountId),
      ]);
      return present ? states.map((state) => state && marked(state, present)) : states;
    },
    async folderMailboxIds(accountId) {
      const [ids, present] = await Promise.all([archive.folderMailboxIds(accountId), presentMark(accountId)]);
      return ids.map((id) => (id !== undefined && present?.names.has(id) ? present.mark.mailboxId : id));
    },
  };
}

/** Returns true if the account still has the mailbox for which the copy was kept. */
function isCarriedTo(account: MailAccount, { mark }: CarriedCopy): boolean {
  const { methodEpoch } = copyMark(account);
  return methodEpoch === mark.methodEpoch && matchesMailboxIdentity(account, mark.mailboxId);
}

function marked<Marked extends CopyMark>(
  record: Marked,
  { mark, names }: { mark: CopyMark; names: ReadonlySet<string> },
): Marked {
  if (!names.has(record.mailboxId)) return record;
  const { methodEpoch: _, ...kept } = record;
  return { ...kept, ...mark } as Marked;
}
