/*
 * Assembles a mail archive from its parts and returns its public operations. The running writes,
 * disk space, open streams and file queue are created once and shared, so that writing, reading
 * and deleting take account of each other. Most operations go through `ready`, which refuses work
 * once closing has begun, and then ask the index or the stored letters. Closing cancels writes and
 * closes streams first, waits for background work and collects garbage last.
 */
import { isAbsolute, join } from 'node:path';
import { UserError } from '../../../shared/user-error.ts';
import { fileSize } from '../../kit/files/file-size.ts';
import { createSerialQueue } from '../../kit/waiting/serial-queue.ts';
import type { SecretStore } from '../../shell/desktop-shell.ts';
import { archiveClosed } from './archive-error.ts';
import { createArchiveUpkeep } from './archive-upkeep.ts';
import { createBatchWrites } from './batch-writes.ts';
import { joinCopiedFiles } from './copied-files.ts';
import { createDiskSpace, type MeasureSpace } from './disk-space.ts';
import { createGarbageCollection } from './garbage-collection.ts';
import type { AskIndex } from './index/index-client.ts';
import { createLastingArchive } from './lasting-archive.ts';
import type { ArchiveStorageUsage, MailArchive } from './mail-archive.ts';
import { createMessageFiles } from './message-files.ts';
import { gatherPage } from './message-listing.ts';
import { createMessageStreams } from './message-streams.ts';
import { type OpenArchive, removeAside } from './open-archive.ts';
import { createMessageWrites } from './piecewise-writes.ts';
import { createRunningWrites } from './running-writes.ts';
import { createStagedFiles } from './staged-files.ts';
import { createStoredMessageChanges } from './stored-message-changes.ts';
import { createWordUpkeep } from './word-upkeep.ts';

type Dependencies = {
  /** The folder of the index and the message files. It must hold nothing else. */
  directory: string;
  secrets: SecretStore;
  /** Lists messages by date instead of by UID. */
  orderByDate?: boolean;
  /**
   * Replaces `statfs` for measuring the free space.
   */
  measureSpace?: MeasureSpace;
  /** The delay before letters stored without a word filter get one. */
  wordsAfterMs?: number;
};

export function createMailArchive(dependencies: Dependencies): MailArchive {
  const { directory, secrets, orderByDate = false, measureSpace, wordsAfterMs } = dependencies;
  if (!isAbsolute(directory)) throw new UserError('Нужен абсолютный путь для локального архива.');
  // Set by the first `close` and never cleared. Background work also reads it to learn that it
  // must stop.
  let closing: Promise<void> | undefined;
  const blobs = join(directory, 'blobs');
  const files = createMessageFiles(blobs);
  const space = createDiskSpace(directory, measureSpace);
  const upkeep = createArchiveUpkeep(space, () => closing !== undefined);
  const words = createWordUpkeep(space, () => closing !== undefined, wordsAfterMs);
  const streams = createMessageStreams({
    files,
    // Garbage collection skips a file that is being read, so it runs again when a stream has
    // closed. `collectGarbage` is declared further down, which works because this callback runs
    // only later.
    onClosed: (archive) => {
      if (!closing) collectGarbage(archive).catch(() => {});
    },
  });
  // Deleting files and joining copies take turns in this one queue, so neither changes files while
  // the other is at work.
  const inTurn = createSerialQueue();
  const collectGarbage = createGarbageCollection({ files, isRead: streams.isRead, inTurn });
  const running = createRunningWrites();
  const staged = createStagedFiles(files);
  // `put` and `putAll` get the same objects, so each sees the running writes and the disk
  // reservations of the other.
  const writing = { ready, running, staged, files, letterOf: streams.letterOf, space, collectGarbage };
  const lasting = createLastingArchive({
    directory,
    blobs,
    secrets,
    isDateOrdered: orderByDate,
    running,
    // This work goes on in the background. Its failures are ignored, so that they don't make an
    // archive unusable that has opened well.
    onOpened(archive) {
      collectGarbage(archive).catch(() => {});
      words.plan(archive);
      joinCopiedFiles(archive, { files, inTurn, isClosed: () => closing !== undefined }).catch(() => {});
    },
  });

  // The check comes first, so that a call after `close` can't open the archive again. As the
  // function is async, callers get a rejected promise and no synchronous exception.
  async function ready(): Promise<OpenArchive> {
    assertOpen();
    return lasting.ready();
  }

  // The order matters: writes are cancelled and readers closed before anything is waited for.
  // Garbage is collected after all of them have ended, because files still being read would be
  // skipped and cancelled writes may still be tidying up.
  async function close(): Promise<void> {
    running.cancel(() => true);
    const readers = streams.closeAll();
    await lasting.close(async (archive) => {
      await Promise.all([running.settled(), readers, upkeep.settled(), words.settled()]);
      await collectGarbage(archive);
    });
  }

  function assertOpen(): void {
    if (closing) throw archiveClosed();
  }

  const ask: AskIndex = (name, ...args) => ready().then((archive) => archive.ask(name, ...args));

  async function storageUsage(): Promise<ArchiveStorageUsage> {
    const database = join(directory, 'archive.sqlite');
    // Don't open an archive that doesn't exist: an open one takes memory, and most people use only one of the two.
    const isMissing = !lasting.isOpen() && !(await fileSize(database));
    // The archive may have been closed while the file size was read.
    assertOpen();
    if (isMissing) return { byAccount: {}, freeBytes: await space.free(), totalBytes: 0 };
    const archive = await ready();
    // `countedBytes` is complete only after the sizes of all stored messages have been counted, so
    // this must finish first.
    await upkeep.measure(archive);
    // The database's log and shared memory files take space too. A file that doesn't exist counts
    // as 0.
    const [freeBytes, ...sizes] = await Promise.all([
      space.free(),
      ...['', '-wal', '-shm'].map(async (ending) => (await fileSize(database + ending)) ?? 0),
    ]);
    assertOpen();
    // No `await` between these two reads, so that a message being stored counts exactly once.
    const unfinishedBytes = running.unfinishedBytes();
    const { byAccount, garbageBytes } = await archive.ask('countedBytes');
    // With accounts of 300 and 200 bytes, database files of 50, garbage of 10 and unfinished
    // writes of 40, the total is 600.
    const parts = [...Object.values(byAccount), ...sizes, garbageBytes, unfinishedBytes];
    return { byAccount, freeBytes, totalBytes: parts.reduce((total, bytes) => total + bytes, 0) };
  }

  const changes = createStoredMessageChanges({ ready, running, collectGarbage });

  return {
    async ensureAvailable() {
      await ready();
    },
    freeSpaceBytes: space.free,
    storageUsage,

    getFolders: (accountId) => ask('getFolders', accountId),
    replaceFolders: (accountId, folders) => ask('replaceFolders', accountId, folders),
    folderMailboxIds: (accountId) => ask('folderMailboxIds', accountId),
    getFolder: (accountId, path) => ask('getFolder', accountId, path),
    getFolderStates: (accountId, paths) => ask('getFolderStates', accountId, paths),
    setFolder: (accountId, path, state) => ask('setFolder', accountId, path, state),
    getSyncCheckpoint: (accountId) => ask('getSyncCheckpoint', accountId),
    setSyncCheckpoint: (accountId, checkpoint) => ask('setSyncCheckpoint', accountId, checkpoint),

    areStored: async (refs) => (await ready()).areStored(refs),
    put: createMessageWrites({ ...writing, noteWordless: words.plan }),
    putAll: createBatchWrites({ ...writing, noteStored: upkeep.noteStored }),
    ...changes,
    // Works on the folder without calling `ready`, so an archive that can't be opened doesn't
    // prevent it.
    removeUnreadable: () => removeAside(directory),
    async markScanSeen(accountId, path, uidValidity, scan, refs) {
      const uids = refs.map(({ uid }) => uid);
      return ask('markScanSeen', accountId, path, uidValidity, scan, uids);
    },

    async listPage(accountId, path, uidValidity, options = {}) {
      const page = await gatherPage(options, (place, count) => {
        return ask('listBefore', accountId, path, uidValidity, place, count, options.query);
      });
      // For an archive ordered by UID, the property is missing and not false.
      return orderByDate ? { ...page, dateOrdered: true } : page;
    },
    async get(ref) {
      return (await ask('findMessage', ref))?.summary ?? null;
    },
    openRawWithSize: async (ref) => streams.open(await ready(), ref),
    openRaw: async (ref) => (await streams.open(await ready(), ref))?.stream ?? null,
    // The result has one entry for each ref, in the same order. It is null for a letter that isn't
    // stored or has no snippet.
    async searchTexts(refs, query) {
      const { ask, letters } = await ready();
      const stored = await ask('findLetters', refs);
      const found = await letters.search(
        stored.filter((letter) => letter !== null),
        query,
      );
      // The search got only the stored letters, so its results are matched by advancing an
      // iterator for those alone. If the second of three letters is missing, results x and y
      // become x, null, y.
      const snippets = found.values();
      return stored.map((letter) => letter && (snippets.next().value ?? null));
    },
    async findThreadCounts(accountId, anchors, scopes, onReady) {
      const archive = await ready();
      const { counts, isPending } = await archive.ask(
        'countThreads',
        accountId,
        JSON.stringify(anchors),
        scopes,
      );
      // The counts are returned without waiting for the linking that starts here. `onReady` lets
      // the caller ask again once the links are complete.
      if (isPending) upkeep.link(archive, onReady);
      return new Map(
        anchors.flatMap((anchor, position) => {
          // The index answers by position in `anchors`. An anchor without a count gets no entry in
          // the map.
          const count = counts[position];
          return count ? [[anchor, count] as const] : [];
        }),
      );
    },
    findLinked: (...args) => ask('findLinked', ...args),
    findCopies: (...args) => ask('findCopies', ...args),
    count: (accountId) => ask('count', accountId),
    close() {
      // Later calls get the same promise, so the closing steps run once.
      closing ??= close();
      return closing;
    },
  };
}
