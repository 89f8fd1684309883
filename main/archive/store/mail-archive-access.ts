/*
 * Routes each call to one of two archives by looking up the folder's state in them, in order of
 * preference. Most operations go through `findFolder`, which prefers a finished copy and falls
 * back to an unfinished one; the folder lists and states are merged from both archives instead.
 * Nothing is remembered between calls, so a copy that becomes ready is used from the next call on.
 * Where no archive has the folder, callers get an empty result rather than an error.
 */
import type { ArchiveFolderEntry } from './archive-folder-entry.ts';
import type { ArchiveFolderState } from './archive-folder-state.ts';
import type { ArchivedRef } from './archive-keys.ts';
import type { MailArchive } from './mail-archive.ts';

type SharedOperations =
  | 'getFolders'
  | 'getFolderStates'
  | 'get'
  | 'openRaw'
  | 'openRawWithSize'
  | 'put'
  | 'listPage'
  | 'findThreadCounts'
  | 'findLinked'
  | 'searchTexts'
  | 'applyMessageChanges';

/** Presents the archives of all mailboxes as one, using for each folder the archive with a usable copy. */
export type MailArchiveAccess = Pick<MailArchive, SharedOperations> & {
  /** Returns the state of the folder's copy. With `uidValidity`, only a copy of that version counts. */
  getFolder(accountId: string, path: string, uidValidity?: string): Promise<ArchiveFolderState | null>;
};

type Dependencies = {
  imapArchive: MailArchive;
  /** The archive of mailboxes that are read through Gmail's API. */
  gmailArchive: MailArchive;
  isManagedGmail: (accountId: string) => Promise<boolean>;
};

export function createMailArchiveAccess(dependencies: Dependencies): MailArchiveAccess {
  const { imapArchive, gmailArchive, isManagedGmail } = dependencies;

  /** A Gmail mailbox may also have an older copy from the time when it was read over IMAP. */
  const archivesOf = async (accountId: string) => {
    // The order is the preference: the lookups below take the first match, so the Gmail copy wins
    // when both are ready.
    return (await isManagedGmail(accountId)) ? [gmailArchive, imapArchive] : [imapArchive];
  };

  /** Returns the first usable copy of a folder, or else the first unfinished one. */
  async function findFolder(accountId: string, path: string, uidValidity = '') {
    let unready: { archive: MailArchive; state: ArchiveFolderState } | undefined;
    for (const archive of await archivesOf(accountId)) {
      // If one archive is damaged or locked, the other one is still used.
      const state = await archive.getFolder(accountId, path).catch(() => null);
      if (!state || (uidValidity !== '' && state.uidValidity !== uidValidity)) continue;
      // A finished copy ends the search even if an unfinished one came earlier. With Gmail
      // unfinished and IMAP ready, IMAP is returned.
      if (state.ready) return { archive, state };
      unready ??= { archive, state };
    }
    return unready;
  }
  const archiveOf = async ({ accountId, folder, uidValidity }: ArchivedRef) => {
    return (await findFolder(accountId, folder, uidValidity))?.archive;
  };

  return {
    async getFolders(accountId) {
      const archives = await archivesOf(accountId);
      const lists = await Promise.all(
        archives.map((archive) => archive.getFolders(accountId).catch(() => null)),
      );
      // Null means that no archive could give a list, which differs from a known but empty one.
      const known = lists.filter((list) => list !== null);
      if (known.length === 0) return null;
      const folders = new Map<string, ArchiveFolderEntry>();
      // The first entry for a path stays, so the preferred archive decides its name.
      for (const folder of known.flat()) if (!folders.has(folder.path)) folders.set(folder.path, folder);
      return [...folders.values()];
    },
    async getFolder(accountId, path, uidValidity) {
      return (await findFolder(accountId, path, uidValidity))?.state ?? null;
    },
    async getFolderStates(accountId, paths) {
      const archives = await archivesOf(accountId);
      const lists = await Promise.all(
        archives.map((archive) => archive.getFolderStates(accountId, paths).catch(() => [])),
      );
      // Results are matched to `paths` by position. A missing state or a failed archive adds
      // nothing here, so a path without any state still gets null and the positions hold.
      return paths.map((_, index) => {
        const states = lists.flatMap((list) => list[index] ?? []);
        return states.find(({ ready }) => ready) ?? states[0] ?? null;
      });
    },
    async get(ref) {
      return (await archiveOf(ref))?.get(ref) ?? null;
    },
    async openRaw(ref) {
      return (await archiveOf(ref))?.openRaw(ref) ?? null;
    },
    async openRawWithSize(ref) {
      return (await archiveOf(ref))?.openRawWithSize(ref) ?? null;
    },
    async put(ref, summary, source, options) {
      // Without a listener, an early error of the source would end the program.
      source.on('error', () => {});
      let archive: MailArchive | undefined;
      try {
        // Unlike reading, storing needs a finished copy; an unfinished one is refused with
        // `false`.
        const folder = await findFolder(ref.accountId, ref.folder, ref.uidValidity);
        if (folder?.state.ready) archive = folder.archive;
      } finally {
        // Also runs when the lookup throws. From here on the source belongs to the archive, if
        // there is one.
        if (!archive) source.destroy();
      }
      return archive?.put(ref, summary, source, options) ?? false;
    },
    async listPage(accountId, path, uidValidity, options) {
      const folder = await findFolder(accountId, path, uidValidity);
      return (
        folder?.archive.listPage(accountId, path, uidValidity, options) ?? { messages: [], hasMore: false }
      );
    },
    async findThreadCounts(accountId, anchors, scopes, ready) {
      // The first anchor chooses the archive for the whole call, so all anchors should belong to
      // one folder copy. Without anchors the result is empty.
      const [first] = anchors;
      const folder = first && (await findFolder(accountId, first.folder, first.uidValidity));
      return folder?.archive.findThreadCounts(accountId, anchors, scopes, ready) ?? new Map();
    },
    async findLinked(accountId, ids, scopes) {
      const [first] = scopes;
      const folder = first && (await findFolder(accountId, first.path, first.uidValidity));
      // Without an archive the answer is marked partial, so that it isn't taken for a complete
      // search.
      return folder?.archive.findLinked(accountId, ids, scopes) ?? { messages: [], partial: true };
    },
    async searchTexts(refs, query) {
      const [first] = refs;
      const archive = first && (await archiveOf(first));
      // One null for each letter keeps the result aligned with `refs`.
      return archive?.searchTexts(refs, query) ?? refs.map(() => null);
    },
    async applyMessageChanges(refs, changes) {
      // Letters of one call may lie in different archives, so each folder is looked up once and
      // its letters are changed together. The key is a string because a `Map` compares arrays by
      // identity, which would put each letter in its own group.
      const byFolder = Map.groupBy(refs, ({ accountId, folder, uidValidity }) => {
        return JSON.stringify([accountId, folder, uidValidity]);
      });
      let hasChanged = false;
      for (const group of byFolder.values()) {
        const [first] = group;
        const archive = first && (await archiveOf(first));
        // One changed group is enough for `true`. The groups run in turn, so an error leaves
        // earlier ones changed and later ones untouched.
        if (await archive?.applyMessageChanges(group, changes)) hasChanged = true;
      }
      return hasChanged;
    },
  };
}
