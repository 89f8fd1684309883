import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type { ScheduledMailItem } from '../../../shared/compose/scheduled-mail.ts';
import { isRecord } from '../../../shared/records.ts';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import { isPauseOver } from '../../kit/pause-over.ts';
import { changeIf } from '../../profile/change-if.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import { sameDataKey } from '../../sync/session-keeper.ts';
import type { Composer } from '../drafts/composer.ts';
import { draftContent, publicDraft, type StoredDraft } from '../drafts/stored-draft.ts';
import { createDetachedDrafts, isLeaving, isUnderway } from './detached-drafts.ts';
import type { ScheduledDraft } from './draft-client.ts';
import { type DraftSession, noteChange } from './draft-session.ts';
import type { DraftTurns } from './draft-turns.ts';
import { isOwnCopy } from './left-copies.ts';
import { findMove, isStranded, type Move, stopTransfer } from './migration-candidate.ts';
import type { SharedDraftRecord } from './shared-draft.ts';
import { isMissing, SharedDraftError } from './shared-draft-error.ts';
import { sharedId } from './shared-draft-operations.ts';
import { draftsConnection, idOnService } from './shared-mailboxes.ts';

const PASS_SPACING_MS = 30_000;
/** The service will never take this letter as it is. */
const FINAL_CODES = ['draft_invalid_request', 'draft_conflict', 'draft_quota_exceeded'];

type Transfer = NonNullable<ScheduledMailItem['cloudTransfer']>;
type Dependencies = Pick<ProfileStore, 'load' | 'mutate'> & {
  composer: Composer;
  turns: DraftTurns;
  accountsChanged: () => void;
};

/**
 * Moves the drafts of this computer to the service, one at a time. A draft leaves the local ones only after its copy
 * is stored there, and its record stays here for recovery: whenever the program ends, nothing is lost or there twice.
 */
export function createDraftMigration(dependencies: Dependencies) {
  const { load, mutate, composer, turns, accountsChanged } = dependencies;
  const detached = createDetachedDrafts({ mutate, composer, turns });
  /** The revision that each draft had when it arrived on the service, by its id there. */
  const arrivals = new Map<string, number>();
  let pass: Promise<void> | undefined;

  function leavingDraft(profile: ProfileDocument, draftId: string): StoredDraft | undefined {
    if (!turns.isFree(draftId) || composer.isSending(draftId)) return undefined;
    return profile.drafts?.find((draft) => draft.id === draftId && isLeaving(profile, draft));
  }

  function nextMove(profile: ProfileDocument, draftId: string, session: DraftSession): Move | undefined {
    if (!turns.isFree(draftId) || composer.isSending(draftId)) return undefined;
    const draft = profile.drafts?.find(({ id }) => id === draftId);
    return findMove(profile, draft, session, Date.now());
  }

  async function run(session: DraftSession, draftIds: readonly string[]): Promise<void> {
    let hasMoved = false;
    let hasFailed = false;
    for (const draftId of draftIds) {
      const profile = await load();
      if (session.migrationPaused || !sameDataKey(session.sync, profile.sync)) break;
      const leaving = leavingDraft(profile, draftId);
      const found = nextMove(profile, draftId, session);
      try {
        if (leaving) hasMoved = (await detached.leaveMailbox(session, leaving)) || hasMoved;
        else if (found) hasMoved = (await settle(session, profile, found)) || hasMoved;
      } catch (error) {
        if (errorCode(error) === 'draft_migration_paused') session.migrationPaused = true;
        else hasFailed = true;
      }
    }
    session.migrationError =
      hasFailed && !session.migrationPaused
        ? 'Некоторые локальные черновики пока не перенесены. В Windows сохранены исходные копии.'
        : undefined;
    if (hasMoved || hasFailed) accountsChanged();
  }

  /** Answers whether the draft's place is settled. It is not when the draft changed meanwhile. */
  async function settle(session: DraftSession, profile: ProfileDocument, found: Move): Promise<boolean> {
    const { id } = found.draft;
    try {
      return await turns.move(id, () => move(session, profile, found), true);
    } catch (error) {
      if (found.item || errorCode(error) !== 'draft_conflict') throw error;
      return detached.keepBeside(session, found.draft, mayLeaveThere(error));
    }
  }

  async function move(session: DraftSession, profile: ProfileDocument, found: Move): Promise<boolean> {
    const transfer = found.item && (await reserve(session, found, found.item));
    if (found.item && !transfer) return false;
    try {
      const stored = await findStored(session, found);
      const isOfAnother = stored && !found.draft.continues && !found.draft.copies;
      const own = isOfAnother ? await moveApart(session, found) : found;
      if (!own) return false;
      const { draft, schedule } = await copyToService(
        session,
        profile,
        own,
        own === found ? stored : undefined,
        transfer,
      );
      if (!(await commit(session, own, transfer, draft))) return false;
      noteChange(session, draft, schedule);
      return true;
    } catch (error) {
      if (transfer && FINAL_CODES.includes(errorCode(error) ?? '')) {
        await giveBack(session, transfer);
        await composer.bringFiles(found.draft);
      }
      throw error;
    }
  }

  function isUnchanged(profile: ProfileDocument, session: DraftSession, { draft, connectionId }: Move) {
    const stored = profile.drafts?.find(({ id }) => id === draft.id);
    return (
      sameDataKey(session.sync, profile.sync) &&
      stored?.updatedAt === draft.updatedAt &&
      draftsConnection(profile, stored.accountId, session) === connectionId
    );
  }

  /** From now on only the service may send the letter, under this one operation, however often the move is tried. */
  function reserve(
    session: DraftSession,
    found: Move,
    tested: ScheduledMailItem,
  ): Promise<Transfer | undefined> {
    return mutate((profile) => {
      const item = profile.scheduledMail?.find(({ draftId }) => draftId === found.draft.id);
      if (!item || !isUnchanged(profile, session, found) || !isDeepStrictEqual(item, tested)) {
        return undefined;
      }
      const { connectionId } = found;
      item.cloudTransfer ??= { ownerId: session.userId, connectionId, operationId: randomUUID() };
      return item.cloudTransfer;
    });
  }

  async function findStored(
    session: DraftSession,
    { draft, connectionId }: Move,
  ): Promise<SharedDraftRecord | undefined> {
    const id = idOnService(session.userId, connectionId, draft);
    const stored = await session.client.get(id).catch((error: unknown) => {
      if (isMissing(error)) return undefined;
      throw error;
    });
    if (draft.continues) {
      const isGone = !stored && draft.continues.revision > 0;
      if (isGone || (stored && stored.connectionId !== connectionId)) throw conflict(stored);
      return stored;
    }
    const isOther = stored?.content && stored.content.migrationId !== id;
    if (stored && (stored.connectionId !== connectionId || isOther)) {
      throw new UserError('Конфликт при переносе черновика.');
    }
    return stored;
  }

  /**
   * A draft that came here in a file may have moved from its first computer long ago, and been written on since. What
   * came in the file is a letter of its own.
   */
  function moveApart(session: DraftSession, found: Move): Promise<Move | undefined> {
    return mutate((profile) => {
      const draft = profile.drafts?.find(({ id }) => id === found.draft.id);
      if (!draft || !isUnchanged(profile, session, found)) return undefined;
      draft.continues = { id: randomUUID(), revision: 0 };
      return { ...found, draft: structuredClone(draft) };
    });
  }

  async function copyToService(
    session: DraftSession,
    profile: ProfileDocument,
    found: Move,
    stored: SharedDraftRecord | undefined,
    transfer: Transfer | undefined,
  ): Promise<Pick<ScheduledDraft, 'draft'> & Partial<ScheduledDraft>> {
    const { client } = session;
    const { continues } = found.draft;
    const id = idOnService(session.userId, found.connectionId, found.draft);
    // The other device has settled what becomes of the letter, unless it was written on here.
    if (stored && !stored.content && !transfer) {
      const isWrittenOn = found.draft.copiedAt !== found.draft.updatedAt;
      if (continues?.revision || isWrittenOn) throw conflict(stored);
      return { draft: stored };
    }
    if (stored && transfer) {
      const { schedules } = await client.listSchedules();
      const schedule = schedules.find(
        ({ operationId, draftId }) => operationId === transfer.operationId && draftId === id,
      );
      if (schedule) return { draft: stored, schedule };
    }
    const draft = await copy(session, profile, found, id, stored);
    if (!transfer || !found.item) return { draft };
    const { sendAt, senderDisplayName } = found.item;
    return client.schedule(draft, sendAt, transfer.operationId, { displayName: senderDisplayName });
  }

  async function copy(
    session: DraftSession,
    profile: ProfileDocument,
    { draft, connectionId, item }: Move,
    id: string,
    stored: SharedDraftRecord | undefined,
  ): Promise<SharedDraftRecord> {
    const { client } = session;
    const letter = publicDraft(draft, profile);
    const { continues } = draft;
    const { attachments } = letter;
    const migrationId = continues ? stored?.content?.migrationId : id;
    const content = {
      ...draftContent(letter),
      attachments,
      ...(migrationId !== undefined && { migrationId }),
    };
    const isSameLetter = isDeepStrictEqual(JSON.parse(JSON.stringify(content)), stored?.content);
    if (stored && isSameLetter && (!item || stored.state === 'draft')) return stored;
    // The copy of an earlier try may be older than the letter. It is written over while nobody else has changed it.
    if (stored && !isOwnCopy(draft, stored)) {
      if (!item && stored.state === 'draft' && hasArrived(draft)) return stored;
      throw conflict(stored);
    }
    const attachmentIds = attachments.map((attachment) => attachment.id);
    const { files } = await composer.sharedAttachments(
      { ...letter, attachmentIds },
      continues && stored?.content?.attachments,
    );
    try {
      return await client.save({
        id,
        connectionId,
        baseRevision: stored?.revision ?? 0,
        content,
        files,
        isMigration: !continues,
        onSealed: (writing) => noteCopy(draft, connectionId, [stored?.writing ?? [], writing].flat()),
      });
    } finally {
      for (const { bytes } of files) bytes.fill(0);
    }
  }

  function noteCopy({ id, updatedAt }: StoredDraft, connectionId: string, copies: string[]): Promise<void> {
    return mutate((profile) => {
      const draft = profile.drafts?.find((entry) => entry.id === id);
      if (draft) Object.assign(draft, { copies, connectionId, copiedAt: updatedAt });
    });
  }

  function commit(
    session: DraftSession,
    found: Move,
    transfer: Transfer | undefined,
    moved: SharedDraftRecord,
  ): Promise<boolean> {
    const { id } = found.draft;
    return changeIf(mutate, (profile) => {
      const item = profile.scheduledMail?.find(({ draftId }) => draftId === id);
      const isSameItem = item?.cloudTransfer?.operationId === transfer?.operationId && !item === !transfer;
      if (!isUnchanged(profile, session, found) || !isSameItem) return false;
      const kept = profile.draftRecovery?.find((draft) => draft.id === id);
      const isOther = !found.draft.continues && kept && !isDeepStrictEqual(kept, found.draft);
      if (isOther) throw new UserError('Конфликт при переносе черновика.');
      const others = profile.draftRecovery?.filter((draft) => draft !== kept) ?? [];
      profile.draftRecovery = [...others, found.draft];
      const own = profile.drafts?.find((draft) => draft.id === id);
      profile.drafts = profile.drafts?.filter((draft) => draft !== own) ?? [];
      if (own && isOwnCopy(own, moved)) arrivals.set(moved.id, moved.revision);
      if (item) profile.scheduledMail = profile.scheduledMail?.filter((other) => other !== item) ?? [];
      return true;
    });
  }

  async function giveBack(session: DraftSession, { operationId }: Transfer): Promise<void> {
    await changeIf(mutate, (profile) => {
      const item = profile.scheduledMail?.find((entry) => entry.cloudTransfer?.operationId === operationId);
      if (!item || !sameDataKey(session.sync, profile.sync)) return false;
      stopTransfer(item);
      return true;
    });
  }

  return {
    /** Begins to move what can be moved, unless it is too early. */
    start(profile: ProfileDocument, session: DraftSession): void {
      if (!session.enabled || session.migrationPaused || pass) return;
      // A draft can't be written on while it moves, which on a dead line takes as long as the line is given to answer.
      if (session.listing || session.error !== undefined) return;
      const draftIds = (profile.drafts ?? [])
        .map(({ id }) => id)
        .filter((id) => leavingDraft(profile, id) ?? nextMove(profile, id, session));
      // What could not be moved may have been sent or deleted since.
      if (draftIds.length === 0) session.migrationError = undefined;
      const isDue = isPauseOver(session.nextMigration, PASS_SPACING_MS, Date.now());
      if (draftIds.length === 0 || !isDue) return;
      session.nextMigration = Date.now() + PASS_SPACING_MS;
      pass = run(session, draftIds)
        .catch(() => {})
        .finally(() => {
          pass = undefined;
        });
    },

    /** Moves this draft before anything else is done with it. Undefined when it has to stay here. */
    async moveNow(draftId: string, session: DraftSession): Promise<SharedDraftRecord | undefined> {
      const leaving = leavingDraft(await load(), draftId);
      if (leaving) await detached.leaveMailbox(session, leaving);
      const profile = await load();
      const found = nextMove(profile, turns.idOf(draftId), session);
      if (!found) return undefined;
      await settle(session, profile, found);
      const isHere = (await load()).drafts?.some(({ id }) => id === turns.idOf(draftId));
      const id = idOnService(session.userId, found.connectionId, found.draft);
      return isHere ? undefined : session.drafts.find((draft) => draft.id === id);
    },

    /** The revision on which a composer goes on that is still open on a moved draft. */
    async arrivedAs(draftId: string, session: DraftSession): Promise<number | undefined> {
      return arrivals.get(sharedId(await load(), session, draftId));
    },

    /** Gives the scheduled letters back that have got stuck on their way to the service. */
    async settleStranded(profile: ProfileDocument): Promise<void> {
      const isStuck = (newest: ProfileDocument) => (item: ScheduledMailItem) =>
        turns.isFree(item.draftId) && isStranded(newest, item, Date.now());
      if (!profile.scheduledMail?.some(isStuck(profile))) return;
      await mutate((newest) => {
        newest.scheduledMail?.filter(isStuck(newest)).forEach(stopTransfer);
      }).catch(() => {
        // A full disk must not hide the mailboxes and drafts. The next look at the schedule tries again.
      });
    },
  };
}

const conflict = (stored?: SharedDraftRecord) => new SharedDraftError('draft_conflict', 409, stored);

const mayLeaveThere = (error: unknown) =>
  error instanceof SharedDraftError && isRecord(error.current) && isUnderway(error.current);

/**
 * Only this computer knew the id of a new draft: what others have written there, they have written on its copy. Nothing
 * is lost when that was the only one, and the last that was written here.
 */
const hasArrived = ({ continues, copies, copiedAt, updatedAt }: StoredDraft) =>
  !continues?.revision && copies?.length === 1 && copiedAt === updatedAt;
