import type { MailAccount } from '../../shared/accounts/account.ts';
import type { OperationTable } from '../../shared/bridge/operations.ts';
import type { MailFolder } from '../../shared/mail/folder.ts';
import { mailRules } from '../../shared/rules/mail-rule.ts';
import { UserError } from '../../shared/user-error.ts';
import { findAccount } from '../accounts/stored-account.ts';
import type { MailArchiveView } from '../archive/view/mail-archive-view.ts';
import { folderDeltas } from '../changes/folder-deltas.ts';
import type { FolderChangePlan, FolderInputs, FolderOperation } from '../changes/mail-mutation.ts';
import type { MailMutationQueue } from '../changes/mail-mutation-queue.ts';
import { waitAtMost } from '../kit/waiting/wait-at-most.ts';
import type { ProfileDocument, ProfileStore } from '../profile/profile-document.ts';
import { handedOverRules } from '../settings/handed-over-rules.ts';

type Dependencies = Pick<ProfileStore, 'load'> & {
  mail: Pick<MailArchiveView, 'listFolders' | 'folderCountsAskedAt' | 'getInboxUnreadCount'>;
  queue: MailMutationQueue;
  /** Returns the folders of the account's mailbox from the local archive; empty if there are none. */
  archivedFolders: (account: MailAccount) => Promise<MailFolder[]>;
  /** Returns the folders into which rules of the sync service move the account's new letters. */
  sharedRuleDestinations: (accountId: string) => Promise<string[]>;
};

const RULES_PATIENCE_MS = 3_000;

/** Lists and changes the folders of a mailbox. Queued changes are already included in the list and the counts. */
export function createFolderOperations(dependencies: Dependencies) {
  const { load, mail, queue, archivedFolders, sharedRuleDestinations } = dependencies;

  /** Loads the stored folders, so that changes can be planned before the server has listed its folders. */
  async function seedFolderCatalog(account: MailAccount): Promise<void> {
    if (queue.hasCatalog(account)) return;
    const folders = await archivedFolders(account).catch(() => []);
    if (folders.length > 0) queue.rememberFolders(account, folders);
  }

  async function listFolders(accountId: string): Promise<MailFolder[]> {
    const profile = await load();
    const account = findAccount(profile, accountId);
    const changes = queue.jobsFor(profile, account);
    if (changes.some(({ folderChange, appliedAt }) => folderChange && appliedAt === undefined)) {
      await seedFolderCatalog(account);
      return shownFolders(account);
    }
    try {
      const folders = await mail.listFolders(account);
      queue.rememberFolders(account, folders, mail.folderCountsAskedAt(account.id));
    } catch (error) {
      // If the server doesn't answer, the last known folders are shown together with the queued changes.
      if (changes.length === 0 || queue.foldersFor(profile, account).length === 0) throw error;
    }
    return shownFolders(account);
  }

  async function shownFolders(account: MailAccount): Promise<MailFolder[]> {
    const countedAt = mail.folderCountsAskedAt(account.id);
    const profile = await load();
    const deltaOf = folderDeltas(
      queue.jobsFor(profile, account),
      ({ appliedAt = Infinity }) => appliedAt <= countedAt,
    );
    return queue.foldersFor(profile, account).map((folder) => {
      const { path, total, unread, specialUse } = folder;
      // This folder holds every message, so moves between other folders don't change its counts.
      if (specialUse === '\\All') return folder;
      const delta = deltaOf(path);
      return {
        ...folder,
        ...(total !== undefined && { total: Math.max(0, total + delta.total) }),
        ...(unread !== undefined && { unread: Math.max(0, unread + delta.unread) }),
      };
    });
  }

  async function inboxUnreadCount(account: MailAccount): Promise<number | null> {
    const askedAt = performance.now();
    const told = await mail.getInboxUnreadCount(account).catch(() => undefined);
    if (told === null) return null;
    return queue.inboxUnread(await load(), account, told, askedAt);
  }

  async function submitFolderChange<Operation extends FolderOperation>(
    operation: Operation,
    {
      accountId,
      path,
      parentPath,
      name,
    }: { accountId: string; path?: string; parentPath?: string; name?: string },
  ): Promise<string> {
    const profile = await load();
    const account = findAccount(profile, accountId);
    await seedFolderCatalog(account);
    const named = [path, parentPath].filter((folder) => folder !== undefined);
    const known = queue.foldersFor(profile, account).map((folder) => folder.path);
    if (known.length === 0 || named.some((folder) => !known.includes(folder))) {
      await listFolders(accountId).catch(() => {});
    }
    const input = {
      ...(path !== undefined && { path }),
      ...(parentPath !== undefined && { parentPath }),
      ...(name !== undefined && { name }),
    } as FolderInputs[Operation];
    const destinations = operation === 'deleteMailFolder' ? await knownDestinations(accountId) : [];
    const planned = await queue.queueFolder(account, operation, input, (document, plan) =>
      refuseToDeleteRuleFolder(document, account, plan, queue, destinations),
    );
    return planned.path ?? '';
  }

  /** Offline, this check is skipped. The sync service later refuses to delete a folder that its rules need. */
  const knownDestinations = (accountId: string): Promise<string[]> =>
    waitAtMost(
      RULES_PATIENCE_MS,
      sharedRuleDestinations(accountId).catch(() => []),
      [],
    );

  const operations = {
    listFolders,

    async getInboxUnreadCounts(accountIds) {
      if (!Array.isArray(accountIds) || accountIds.some((id) => typeof id !== 'string')) {
        throw new UserError('Выберите почтовые аккаунты.');
      }
      const accounts = (await load()).accounts.filter(({ id }) => accountIds.includes(id));
      const counts = await Promise.all(
        accounts.map(async (account) => [account.id, await inboxUnreadCount(account)] as const),
      );
      return Object.fromEntries(counts);
    },

    async createMailFolder(input) {
      return { path: await submitFolderChange('createMailFolder', input) };
    },
    async renameMailFolder(input) {
      return { path: await submitFolderChange('renameMailFolder', input) };
    },
    async moveMailFolder(input) {
      return { path: await submitFolderChange('moveMailFolder', input) };
    },
    async deleteMailFolder(input) {
      await submitFolderChange('deleteMailFolder', input);
    },
  } satisfies Partial<OperationTable>;

  return { operations, seedFolderCatalog };
}

/**
 * Refuses to delete a folder that a rule uses. Rules handed over to the sync service may have been deleted there, so
 * the stored ones don't count: `shared` has the folders of those that exist.
 */
function refuseToDeleteRuleFolder(
  profile: ProfileDocument,
  account: MailAccount,
  plan: FolderChangePlan,
  queue: Pick<MailMutationQueue, 'projectedFolder'>,
  shared: readonly string[],
): void {
  if (plan.path !== undefined) return;
  const served = handedOverRules(profile);
  const own = mailRules(profile.mailRules, profile.accounts).flatMap(
    ({ id, accountId, action, destination }) =>
      accountId === account.id && action === 'move' && destination !== undefined && !served.has(id)
        ? destination
        : [],
  );
  const isUsed = [...own, ...shared].some(
    (destination) => queue.projectedFolder(profile, account, destination) === plan.previousPath,
  );
  if (isUsed) {
    throw new UserError(
      'Эта папка используется в правилах. Измените или удалите эти правила перед удалением папки.',
    );
  }
}
