/*
 * Applies changes and deletions to the index while other messages may still be being stored.
 * Deletions first cancel the writes they concern, then remove rows, and then collect the files
 * that became garbage. Those that may take several steps also hold back new messages until the
 * last step has settled. Keys derived from the account, folder and UID validity connect the
 * running writes with the rows to delete.
 */
import { UserError } from '../../../shared/user-error.ts';
import type { ArchivedRef } from './archive-keys.ts';
import { accountKey, epochKeys, messageKeys, requireUid } from './archive-keys.ts';
import { DELETED_AT_ONCE } from './index/schema.ts';
import type { MailArchive } from './mail-archive.ts';
import type { OpenArchive } from './open-archive.ts';
import type { RunningWrites } from './running-writes.ts';

type Dependencies = {
  ready: () => Promise<OpenArchive>;
  running: RunningWrites;
  collectGarbage: (archive: OpenArchive) => Promise<void>;
};
type Changes = Pick<
  MailArchive,
  | 'applyMessageChanges'
  | 'patch'
  | 'remove'
  | 'reconcile'
  | 'pruneUnseen'
  | 'pruneEpochs'
  | 'removeUnlisted'
  | 'removeAccount'
>;

/**
 * Changes and deletes stored messages. If a message is still being stored, the write is cancelled immediately before
 * the deletion, so that the message can't appear afterwards.
 */
export function createStoredMessageChanges({ ready, running, collectGarbage }: Dependencies): Changes {
  /** Deletes messages step by step, then their files. New messages wait, or a step could delete them too. */
  async function deleteAll(archive: OpenArchive, deleteSome: () => Promise<number>): Promise<number> {
    // The first step starts at once, and the hold follows without an `await` between them, so no
    // write can slip in. The hold also ends if a step fails.
    const deletion = repeat(deleteSome, ready);
    running.holdDuring(deletion);
    const deleted = await deletion;
    if (deleted > 0) await collectGarbage(archive);
    return deleted;
  }

  const applyMessageChanges: Changes['applyMessageChanges'] = async (refs, changes) => {
    const archive = await ready();
    // Missing `changes` mean deletion. References are reduced to the place, since callers may pass
    // objects with more fields.
    if (changes) return (await archive.ask('changeMessages', refs.map(onlyPlace), changes)) > 0;
    const ids = new Set(refs.map((ref) => messageKeys(archive.keys, ref).id));
    // No `await` may come between this and the request below. A write past its last check has
    // already sent its message to the index, so the deletion finds it; any other write is stopped
    // here.
    running.cancel(({ id }) => ids.has(id));
    const deleted = await archive.ask('deleteMessages', [...ids]);
    if (deleted > 0) await collectGarbage(archive);
    return deleted > 0;
  };

  return {
    applyMessageChanges,
    // An empty object instead of a missing value, which would delete the message.
    patch: (ref, changes) => applyMessageChanges([ref], changes ?? {}),
    remove: (ref) => applyMessageChanges([ref]),

    async reconcile(accountId, path, uidValidity, firstUid, lastUid, seen) {
      // An empty range is answered before any check, without opening the archive.
      if (lastUid < firstUid) return { changes: 0, damaged: [] };
      requireUid(firstUid);
      requireUid(lastUid);
      if (!Array.isArray(seen)) throw new UserError('Некорректный список писем.');
      const isInRange = (uid: number) => uid >= firstUid && uid <= lastUid;
      const uids = new Set(seen.map(({ uid }) => requireUid(uid)));
      if (![...uids].every(isInRange)) throw new UserError('Письмо вне проверенного диапазона.');
      const archive = await ready();
      const { epoch } = epochKeys(archive.keys, accountId, path, uidValidity);
      // Cancels what the server no longer lists. With the range 10 to 14 and 11 and 13 seen,
      // writes of 10, 12 and 14 are cancelled. An empty list cancels the whole range.
      running.cancel((place) => place.epoch === epoch && isInRange(place.uid) && !uids.has(place.uid));
      const range = [accountId, path, uidValidity, firstUid, lastUid] as const;
      const { changed, deleted, damaged } = await archive.ask('reconcile', ...range, JSON.stringify(seen));
      if (deleted > 0) await collectGarbage(archive);
      return { changes: changed + deleted, damaged };
    },

    async pruneUnseen(accountId, path, uidValidity, scan) {
      const archive = await ready();
      const { epoch } = epochKeys(archive.keys, accountId, path, uidValidity);
      // The index knows which of the messages being stored the scan has seen.
      const positions = running.positionsIn(epoch);
      // Each step reports how far it got, and the next one continues from there.
      let last = 0;
      return deleteAll(archive, async () => {
        const step = await archive.ask('pruneUnseen', accountId, path, uidValidity, scan, positions, last);
        last = step.last;
        // Cancelling after the step is early enough: writes wait for the whole deletion and check
        // for cancellation again before they are stored.
        running.cancel((place) => place.epoch === epoch && step.unseen.includes(place.position));
        return step.deleted;
      });
    },

    async pruneEpochs(accountId, path, uidValidity) {
      const archive = await ready();
      const { folder, epoch } = epochKeys(archive.keys, accountId, path, uidValidity);
      // Only writes under the folder's other UID validities are cancelled; those of the current
      // one go on.
      running.cancel((place) => place.folder === folder && place.epoch !== epoch);
      return deleteAll(archive, () => archive.ask('pruneEpochs', accountId, path, uidValidity));
    },

    async removeUnlisted(accountId) {
      const archive = await ready();
      return deleteAll(archive, () => archive.ask('removeUnlisted', accountId));
    },

    async removeAccount(accountId) {
      const archive = await ready();
      const account = accountKey(archive.keys, accountId);
      running.cancel((place) => place.account === account);
      return deleteAll(archive, () => archive.ask('removeAccount', accountId));
    },
  };
}

async function repeat(
  deleteSome: () => Promise<number>,
  requireOpen: () => Promise<unknown>,
): Promise<number> {
  // A full step may have left more to delete, so only a smaller one ends the loop: exactly twice
  // `DELETED_AT_ONCE` messages take three steps, the last deleting none. Between steps
  // `requireOpen` is awaited, and its failure stops the deletion.
  for (let total = 0; ; await requireOpen()) {
    const deleted = await deleteSome();
    total += deleted;
    if (deleted < DELETED_AT_ONCE) return total;
  }
}

function onlyPlace({ accountId, folder, uid, uidValidity }: ArchivedRef): ArchivedRef {
  return { accountId, folder, uid, uidValidity };
}
