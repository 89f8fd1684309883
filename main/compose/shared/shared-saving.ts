import { setTimeout as wait } from 'node:timers/promises';
import type { DraftInput, PublicDraft } from '../../../shared/compose/draft.ts';
import { UserError } from '../../../shared/user-error.ts';
import { changeIf } from '../../profile/change-if.ts';
import type { ProfileStore } from '../../profile/profile-document.ts';
import type { Composer } from '../drafts/composer.ts';
import type { StoredDraft } from '../drafts/stored-draft.ts';
import { begunDraft } from './begun-draft.ts';
import type { DraftSessions } from './draft-session.ts';
import type { DraftTurns } from './draft-turns.ts';
import { isOutOfReach } from './shared-draft-error.ts';
import type { SharedDraftOperations } from './shared-draft-operations.ts';

/** How long typed text waits for the service. After that it is stored here, and sent later. */
const SAVE_WAIT_MS = 1_000;
/** Bytes. What is larger travels to the service in the background. */
const LARGE_FILES = 1_000_000;

type Draft = DraftInput & { id: string };
type Dependencies = Pick<ProfileStore, 'load' | 'mutate'> & {
  sessions: DraftSessions;
  shared: SharedDraftOperations;
  composer: Composer;
  turns: DraftTurns;
  /** A draft is here now that has to move to the service. */
  onKept: () => void;
  /** A save that had taken too long has ended. */
  onAnswered: () => void;
};

/** Saves the drafts of the service there, or here for the time being: what is typed is soon stored, whatever the line does. */
export function createSharedSaving(dependencies: Dependencies) {
  const { load, mutate, sessions, shared, composer, turns, onKept, onAnswered } = dependencies;

  /**
   * Keeps a draft of the service here; it goes on its way there with the other drafts of this computer. `writings` are
   * those that may still arrive there.
   */
  async function keepHere(input: Draft, writings: readonly string[] = []): Promise<PublicDraft | undefined> {
    const profile = await load();
    const session = sessions.selectForWriter(profile);
    const { id, copyFrom } = input;
    // A copy that may have been stored must not be there twice.
    const mayBeThere = copyFrom && session?.client.unansweredWriting(id);
    if (!(session || copyFrom) || mayBeThere) return undefined;
    const begun = session ? begunDraft(profile, session, input, writings) : { attachments: [] };
    const isHere = (file: string) =>
      begun.attachments.some((one) => one.id === file) || composer.isPicked(file);
    const attachmentIds = copyFrom ? input.attachmentIds?.filter(isHere) : input.attachmentIds;
    turns.reuse(id);
    const kept = await turns.write(id, () =>
      composer.continueDraft({ ...input, ...(attachmentIds && { attachmentIds }) }, begun),
    );
    onKept();
    return kept;
  }

  /** Answers the draft as the service has it, or as it is kept here when the service takes its time. */
  async function saveInTime(input: Draft): Promise<PublicDraft> {
    const writings: string[] = [];
    let keeping: Promise<PublicDraft | undefined> | undefined;
    const ask = () =>
      shared.saveDraft(input, async (writing) => {
        // Newer text may be here by now: this one is no longer sent.
        if (keeping && (await keeping)) throw new UserError('Черновик сохранён на этом компьютере.');
        writings.push(writing);
      });
    // The draft moves only when it is known what has become of this save.
    const saving = turns.move(input.id, ask, true);
    const saved = await Promise.race([saving, wait(SAVE_WAIT_MS, undefined, { ref: false })]);
    if (saved) return saved;
    keeping = keepHere(input, writings).catch(() => undefined);
    const kept = await keeping;
    if (!kept) return saving;
    void saving.catch(() => {}).then(onAnswered);
    return kept;
  }

  async function save(input: Draft): Promise<PublicDraft> {
    // Their upload would be begun twice: here, and again by the move. What is forwarded may be large.
    const isLarge = Boolean(input.forward) || composer.pickedBytes(input.attachmentIds) > LARGE_FILES;
    try {
      if (isLarge && !input.copyFrom) {
        const known = wait(SAVE_WAIT_MS, input.revision ?? 0, { ref: false });
        const revision = await Promise.race([shared.revisionToWriteOn(input), known]);
        const kept = await keepHere({ ...input, revision });
        if (kept) return kept;
      }
      const saved = await (input.copyFrom ? shared.saveDraft(input) : saveInTime(input));
      if (!saved.shared) return saved;
      await changeIf(mutate, (profile) => {
        const isOther = ({ id, continues, keepLocal }: StoredDraft) =>
          id !== input.id || !continues || keepLocal;
        const others = profile.drafts?.filter(isOther) ?? [];
        if (others.length === (profile.drafts?.length ?? 0)) return false;
        profile.drafts = others;
        return true;
      });
      return saved;
    } catch (error) {
      const keptAfterAll = isOutOfReach(error) && (await keepHere(input));
      if (!keptAfterAll) throw error;
      return keptAfterAll;
    }
  }

  return save;
}
