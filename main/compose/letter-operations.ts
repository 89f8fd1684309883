import { randomUUID } from 'node:crypto';
import type { OperationTable } from '../../shared/bridge/operations.ts';
import type { DeliveryResult } from '../../shared/compose/draft.ts';
import { UserError } from '../../shared/user-error.ts';
import { waitAtMost } from '../kit/waiting/wait-at-most.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { noteRecipients } from './drafts/compose-preferences.ts';
import type { LocalDrafts } from './drafts/local-drafts.ts';
import { draftOf, hasMoved, MOVED, scheduleOf } from './drafts/profile-drafts.ts';
import { changedSchedule, type ScheduledMail } from './schedule/scheduled-mail.ts';
import { createBackgroundMoves } from './shared-drafts/background-moves.ts';
import { createDraftRecovery } from './shared-drafts/draft-recovery.ts';
import type { DraftSession } from './shared-drafts/draft-session.ts';
import type { DraftStorage } from './shared-drafts/draft-storage.ts';
import type { LeavingThere, SeenLetter } from './shared-drafts/leaving-there.ts';
import type { LetterMoves } from './shared-drafts/letter-moves.ts';
import { createLetterSaving } from './shared-drafts/letter-saving.ts';
import { requireShown } from './shared-drafts/next-step.ts';
import {
  type SharedDraftState,
  sharedDraftState,
  sharedSchedules,
} from './shared-drafts/shared-draft-view.ts';

/** The longest wait for the service. The page is notified when a slower list arrives. */
const SNAPSHOT_WAIT_MS = 250;

type Dependencies = DraftStorage & {
  moves: LetterMoves;
  leavingThere: LeavingThere;
  localDrafts: LocalDrafts;
  schedule: ScheduledMail;
  /** Called when the page has to load the state again. */
  accountsChanged: () => void;
};

/** `seen` is the revision on the service that the composer shows, if it knows one. */
type Wanted = { draftId: string; seen: number | undefined; isRepeated?: boolean | undefined; moved?: string };

/**
 * Serves all operations on drafts. Those of mailboxes that are connected for all devices are on the sync service, all
 * others on this computer.
 */
export function createLetterOperations(dependencies: Dependencies) {
  const { load, mutate, turns, sessions, moves, leavingThere, localDrafts, schedule, accountsChanged } =
    dependencies;
  const background = createBackgroundMoves(dependencies);
  const saving = createLetterSaving({ ...dependencies, onKept: background.startNow });
  let announced: Promise<unknown> | undefined;

  async function awaitListing(session: DraftSession): Promise<void> {
    const listing = sessions.refresh(session);
    if (!listing) return;
    const isListed = listing.then(() => true);
    if ((await waitAtMost(SNAPSHOT_WAIT_MS, isListed)) || announced === listing) return;
    announced = listing;
    void listing.then(() => {
      if (sessions.isCurrent(session)) accountsChanged();
    });
  }

  /**
   * Runs `here` for a draft of this computer, or `there` with the known revision for one on the service. A letter
   * that is to be sent again although it may have been sent becomes a separate letter first.
   */
  function withLetter<Result>(
    { draftId, seen, isRepeated, moved = MOVED }: Wanted,
    here: (id: string) => Promise<Result>,
    there: (id: string, revision: number) => Promise<Result>,
  ): Promise<Result> {
    const find = () => turns.whereIs(draftId, seen);
    return turns.take(find, async ({ id, revision }) => {
      const profile = await load();
      const draft = draftOf(profile, id);
      if (!draft && revision !== undefined) return there(id, revision);
      requireShown(sessions.latest(profile), draft?.there, revision);
      // An open composer may still use the old id. `draft_conflict` makes it load the draft again.
      if (hasMoved(profile, turns, id)) throw new UserError(moved, { code: 'draft_conflict' });
      const separated = isRepeated && draft && (await moves.separate(draft));
      return here(separated ? separated.id : id);
    });
  }

  async function sendShared(seen: SeenLetter): Promise<DeliveryResult> {
    const result = await leavingThere.sendSeen(seen);
    await noteRecipients(mutate, seen.accountId, result.accepted);
    return result;
  }

  return {
    /** Returns the state of the shared drafts for the page. */
    async sharedDrafts(profile: ProfileDocument): Promise<SharedDraftState> {
      const session = sessions.select(profile);
      if (session) {
        await awaitListing(session);
        await sessions.requireSame(session);
        background.start(profile, session);
      }
      return sharedDraftState(profile, session);
    },

    operations: {
      saveDraft: (input) => saving.save({ ...input, id: input.id ?? randomUUID() }),

      async sendMessage(input) {
        const { revision, isRepeated } = input;
        const draftId = input.draftId ?? (await saving.save({ ...input, id: randomUUID() })).id;
        const moved = 'Откройте общий черновик перед отправкой.';
        try {
          return await withLetter(
            { draftId, seen: revision || undefined, isRepeated, moved },
            (id) => localDrafts.send({ ...input, draftId: id }),
            (id, known) => sendShared({ ...input, draftId: id, revision: known }),
          );
        } finally {
          void background.startNow();
        }
      },

      async deleteDraft(input) {
        const { id: draftId, revision, operationId } = typeof input === 'string' ? { id: input } : input;
        await withLetter({ draftId, seen: revision }, localDrafts.deleteDraft, (id, known) =>
          saving.deleteThere({ id, revision: known, ...(operationId && { operationId }) }),
        );
        void background.startNow();
      },

      getSharedDraft: saving.open,
      ...createDraftRecovery(dependencies),

      async scheduleDraft({ id: draftId, revision: seen, isRepeated, sendAt }) {
        const scheduleHere = async (id: string) => {
          const isScheduledThere = await leavingThere.scheduleDraft(id, sendAt);
          return isScheduledThere ? undefined : schedule.operations.scheduleDraft({ id, sendAt });
        };
        return withLetter({ draftId, seen, isRepeated }, scheduleHere, (id, revision) =>
          leavingThere.scheduleSeen(id, revision, sendAt),
        );
      },

      async listScheduledMail() {
        const session = sessions.select(await load());
        if (session) {
          await sessions.refresh(session);
          await sessions.requireSame(session);
        }
        // Loaded last, because a letter may have moved to the service during the listing.
        const local = await schedule.operations.listScheduledMail();
        return session ? [...sharedSchedules(await load(), session), ...local] : local;
      },

      async rescheduleScheduledMail(input) {
        const { operationId, revision = 0, sendAt } = input;
        if (operationId !== undefined) {
          return leavingThere.changeSchedule({ ...input, operationId, revision }, sendAt);
        }
        return turns.take(input.draftId, () => schedule.operations.rescheduleScheduledMail(input));
      },

      async cancelScheduledMail(input) {
        if (typeof input !== 'string') return leavingThere.changeSchedule(input);
        const profile = await load();
        // The letter has just moved to the service, which would send it although it seems to be taken back.
        if (!scheduleOf(profile, input) && hasMoved(profile, turns, input)) throw changedSchedule();
        await schedule.cancelScheduledMail(input);
      },
    } satisfies Partial<OperationTable>,
  };
}
