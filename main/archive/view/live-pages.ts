import { isManagedGmail, type MailAccount } from '../../../shared/accounts/account.ts';
import { isInbox } from '../../../shared/mail/folder.ts';
import { isUid, isUidValidity } from '../../../shared/mail/message.ts';
import type { FolderPage, MessagePage } from '../../mail/access/mail-access.ts';
import { type LocalMail, type LocalScope, localCatalog, localMessageScope } from './archive-trust.ts';
import { archivedInboxUnread } from './archived-folders.ts';
import type { FolderRevisions } from './folder-revisions.ts';

type Seen = { read?: boolean; starred?: boolean; missing?: boolean };
type LivePage = Pick<FolderPage, 'error'> & { path?: string; page?: MessagePage };

/** Applies the server's answers to the archive after they have been returned to the caller. */
export function createLivePages(local: LocalMail, revisions: FolderRevisions, onChange: () => void) {
  const { archive, sync } = local;

  async function update(account: MailAccount, pages: readonly LivePage[], revision: number): Promise<void> {
    let hasChanged = false;
    for (const page of pages) {
      // If this fails, the next scan of the folder corrects the archive.
      hasChanged = (await reconcileLivePage(account, page, revision).catch(() => false)) || hasChanged;
    }
    await compareInbox(account, pages).catch(() => {});
    if (hasChanged) onChange();
  }

  /** Wakes the download of the inbox if its stored unread count differs from the count just listed. */
  async function compareInbox(account: MailAccount, pages: readonly LivePage[]): Promise<void> {
    const unread = pages.find(({ page }) => typeof page?.inboxUnread === 'number')?.page?.inboxUnread;
    if (unread === undefined || !sync.hasFreshFolderCatalog(account.id)) return;
    const catalog = (await localCatalog(local, account)) ?? [];
    const inbox = catalog.find(({ path }) => isInbox(path));
    if (inbox && archivedInboxUnread(catalog) !== unread) sync.wake(account.id, inbox.path);
  }

  /** Applies only what the page states about messages. It may be filtered, so a missing message may still exist. */
  async function reconcileLivePage(
    account: MailAccount,
    { path, page, error }: LivePage,
    revision: number,
  ): Promise<boolean> {
    if (!page || error || page.error || page.cached || page.offline) return false;
    const first = page.messages[0] ?? page.observed?.[0];
    const isUsable =
      first?.accountId === account.id &&
      first.folder !== '' &&
      (path === undefined || first.folder === path) &&
      isUidValidity(first.uidValidity);
    const scope = isUsable ? await localMessageScope(local, account, first) : null;
    if (!first || !scope) return false;
    // The folder may be stored under an older name.
    const { folder } = first;
    if (!revisions.isCurrent(account.id, folder, revision)) return false;
    revisions.record(account.id, folder, revision);

    const groups = Map.groupBy(seenMessages(page, { ...scope, folder }), ([, { read, starred, missing }]) =>
      missing ? 'missing' : JSON.stringify({ read, starred }),
    );
    let hasChanged = false;
    for (const [group, messages] of groups) {
      if (!revisions.isCurrent(account.id, folder, revision)) break;
      const refs = messages.map(([uid]) => ({ ...scope, uid }));
      const changes = group === 'missing' ? undefined : JSON.parse(group);
      hasChanged = (await archive.applyMessageChanges(refs, changes)) || hasChanged;
    }
    if (hasChanged) sync.wake(account.id, folder, { invalidate: true });
    return hasChanged;
  }

  return {
    /** Runs later without delaying the caller. Its errors are ignored. */
    reflect(account: MailAccount, pages: readonly LivePage[], revision: number): void {
      if (isManagedGmail(account)) return;
      setImmediate(() => void update(account, pages, revision).catch(() => {}));
    },
  };
}

/** Returns the flags of messages in this folder version. `messages` is newer than `observed`. */
function seenMessages(
  { messages, observed = [] }: MessagePage,
  { accountId, folder, uidValidity }: LocalScope,
): Map<number, Seen> {
  const seen = new Map<number, Seen>();
  for (const message of [...observed, ...messages]) {
    const { uid, read, starred } = message;
    const isOfScope =
      message.accountId === accountId && message.folder === folder && message.uidValidity === uidValidity;
    if (!isOfScope || !isUid(uid)) continue;
    if ('missing' in message && message.missing) seen.set(uid, { missing: true });
    else if (typeof read === 'boolean' && typeof starred === 'boolean') seen.set(uid, { read, starred });
  }
  return seen;
}
