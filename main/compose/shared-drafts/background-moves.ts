import { errorCode } from '../../../shared/user-error.ts';
import { createGrowingPauses } from '../../kit/waiting/growing-pauses.ts';
import { createPeriodicLoop } from '../../kit/waiting/periodic-loop.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { sameDataKey } from '../../sync/session/session-keeper.ts';
import type { LocalDrafts } from '../drafts/local-drafts.ts';
import { changeDraft, draftOf, dropDraft, scheduleOf } from '../drafts/profile-drafts.ts';
import { noteLostFiles, type StoredDraft } from '../drafts/stored-draft.ts';
import type { DraftSession } from './draft-session.ts';
import type { DraftStorage } from './draft-storage.ts';
import type { LetterMoves } from './letter-moves.ts';
import { isLeftOver, nextStep, type Step } from './next-step.ts';
import type { SharedDraftRecord } from './shared-draft.ts';

const PASS_SPACING_MS = 30_000;
/** The longest pause between two tries to settle a letter that fails again and again. */
const LONGEST_PAUSE_MS = 15 * 60_000;

type Dependencies = DraftStorage & {
  moves: LetterMoves;
  localDrafts: Pick<LocalDrafts, 'isSending'>;
  /** Called when the page has to load the state again. */
  accountsChanged: () => void;
};

/** Takes the next step of every letter in the background. Removes sent and deleted ones from the service. */
export function createBackgroundMoves(dependencies: Dependencies) {
  const { load, mutate, turns, attachments, sessions, moves, localDrafts, accountsChanged } = dependencies;
  /** Drafts that stay here and have all their files. */
  const complete = new Set<string>();
  /** The pauses grow, because each try may transfer all files of the draft. */
  const pauses = createGrowingPauses(PASS_SPACING_MS, LONGEST_PAUSE_MS);

  function stepOf(profile: ProfileDocument, session: DraftSession, draft: StoredDraft): Step | undefined {
    if (!turns.isFree(draft.id) || localDrafts.isSending(draft.id)) return undefined;
    const step = nextStep(profile, draft, session);
    return step?.does === 'stay' && complete.has(draft.id) ? undefined : step;
  }

  async function take(session: DraftSession, draft: StoredDraft, step: Step): Promise<unknown> {
    if (step.does === 'move') return moves.move(session, draft.id);
    if (step.does === 'separate') return moves.separate(draft, { record: step.record, isOther: true });
    if (step.does === 'end') {
      return changeDraft(mutate, draft, (own, profile) => endSent(profile, own, step.record));
    }
    const isSettled = step.does === 'ask' && (await settleSending(session, draft));
    if (isSettled || complete.has(draft.id)) return undefined;
    const lost = await attachments.bringFiles(draft);
    complete.add(draft.id);
    return lost.length > 0 && changeDraft(mutate, { id: draft.id }, (own) => noteLostFiles(own, lost));
  }

  /** Asks for the result of a sending that the service has not answered. Returns false if that is still open. */
  async function settleSending(session: DraftSession, draft: StoredDraft): Promise<boolean> {
    const { there } = draft;
    const record = there && (await session.client.find(there.id));
    const isEnded = record?.state === 'sent' || record?.state === 'draft';
    if (!isEnded || record.revision !== there?.revision) return false;
    return changeDraft(mutate, draft, (own, profile) => {
      delete own.sending;
      if (record.state === 'sent') endSent(profile, own, record);
    });
  }

  function endSent(profile: ProfileDocument, own: StoredDraft, { id, revision }: SharedDraftRecord): void {
    dropDraft(profile, own.id);
    // The next save of an open composer would otherwise begin a new letter, sent without a question.
    turns.moved(own.id, { id, revision });
  }

  /** Removes letters that were sent or deleted here. Otherwise they would come back and could be sent again. */
  async function removeLeft(session: DraftSession): Promise<void> {
    for (const { there } of (await load()).leftCopies ?? []) {
      try {
        const record = await session.client.find(there.id);
        if (record && isLeftOver(there, record)) await session.client.remove(record);
        await mutate((profile) => {
          profile.leftCopies = profile.leftCopies?.filter((other) => other.there.id !== there.id) ?? [];
        });
      } catch {
        // The next pass tries again.
      }
    }
  }

  async function settleDrafts(session: DraftSession): Promise<void> {
    let hasFailed = false;
    for (const { id: draftId } of (await load()).drafts ?? []) {
      const profile = await load();
      if (!sameDataKey(session.sync, profile.sync)) break;
      const draft = draftOf(profile, draftId);
      const step = draft && stepOf(profile, session, draft);
      if (!step) continue;
      const text = `${draftId} ${draft.updatedAt}`;
      // A scheduled letter has to reach the service before its time, so it is tried in every pass.
      if (!pauses.isOver(text) && !scheduleOf(profile, draftId)) {
        hasFailed = true;
        continue;
      }
      try {
        await turns.take(draftId, () => take(session, draft, step));
        pauses.forget(text);
      } catch (error) {
        if (errorCode(error) === 'SYNC_NETWORK') continue;
        hasFailed = true;
        pauses.begin(text);
      }
    }
    session.migrationError =
      hasFailed && !session.migrationPaused
        ? 'Некоторые локальные черновики пока не перенесены. В Windows сохранены исходные копии.'
        : undefined;
  }

  const passes = createPeriodicLoop(async () => {
    const profile = await load();
    const session = sessions.select(profile);
    if (!session || !hasWork(profile, session)) return passes.stop();
    await sessions.refresh(session);
    // A draft can't be sent while it moves, and on a dead line that would last until the time-out.
    if (!session.enabled || session.error !== undefined) return;
    await removeLeft(session);
    await settleDrafts(session);
    // The page then asks all mail servers for its lists again.
    if ((await load()) !== profile || session.migrationError !== undefined) accountsChanged();
  }, PASS_SPACING_MS);

  function hasWork(profile: ProfileDocument, session: DraftSession): boolean {
    const { leftCopies = [], drafts = [] } = profile;
    return leftCopies.length > 0 || drafts.some((draft) => stepOf(profile, session, draft));
  }

  return {
    /** Starts passes that go on until there is nothing left to do. */
    start(profile: ProfileDocument, session: DraftSession): void {
      if (hasWork(profile, session)) passes.start();
      // The drafts that could not be moved have been sent or deleted since.
      else session.migrationError = undefined;
    },

    /** Removes at once what the service still has of letters that were just sent or deleted here. */
    async startNow(): Promise<void> {
      const session = sessions.select(await load());
      if (session?.enabled) await removeLeft(session);
      passes.start();
    },
  };
}
