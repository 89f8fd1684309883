import { setTimeout as wait } from 'node:timers/promises';
import type { DraftInput, PublicDraft } from '../../../shared/compose/draft.ts';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import type { BegunDraft, LettersHere } from '../drafts/composer.ts';
import type { Whereabouts } from '../drafts/letter-turns.ts';
import type { DraftSessions } from './draft-session.ts';
import { requireSeen } from './letter-place.ts';
import { isOutOfReach, SharedDraftError } from './shared-draft-error.ts';
import type { SharedDraftOperations } from './shared-draft-operations.ts';

/** How long typed text waits for the service. After that it is stored here, and sent later. */
const SAVE_WAIT_MS = 1_000;
/** Bytes. What is larger travels to the service in the background. */
const LARGE_FILES = 1_000_000;

type Draft = DraftInput & { id: string };
type Dependencies = LettersHere & {
  sessions: DraftSessions;
  shared: SharedDraftOperations;
  /** A draft is here now that has to move to the service, or can move at last. */
  onKept: () => void;
};

/** Saves a letter where it is: what is typed is soon stored, whatever the line does. */
export function createLetterSaving(dependencies: Dependencies) {
  const { load, sessions, shared, composer, turns, onKept } = dependencies;

  /** Keeps a draft of the service here. `writings` are those that may still arrive there. */
  async function keepHere(input: Draft, writings: string[] = []): Promise<PublicDraft | undefined> {
    const { id, accountId, revision = 0, copyFrom, attachmentIds } = input;
    const profile = await load();
    const session = sessions.latest(profile);
    const sourceId = copyFrom ? turns.whereOnService(copyFrom.id).id : id;
    const source = session?.drafts.find((draft) => draft.id === sourceId);
    if (copyFrom && source?.state === 'uncertain') throw new SharedDraftError('draft_delivery_unknown', 409);
    const account = profile.accounts.find((entry) => entry.id === accountId);
    const connectionId = source?.connectionId ?? account?.cloudConnection?.id;
    if (!session || connectionId === undefined) return undefined;
    // The list may be older or newer than what the user sees.
    const named = attachmentIds?.flatMap((file) => session.client.namedFile(file) ?? []);
    const lost =
      copyFrom && named && (await composer.bringFiles({ attachments: named }).catch(() => undefined));
    // Without a network the files of a copy are still where its original is.
    const idThere = lost ? id : sourceId;
    const begun: BegunDraft = {
      attachments: named ?? source?.content?.attachments ?? [],
      there: { id: idThere, connectionId, revision: copyFrom ? 0 : revision, writings },
    };
    const isLeft = (file: string) =>
      !lost?.includes(file) && (named?.some((one) => one.id === file) || composer.picked(file) !== undefined);
    const kept = copyFrom ? attachmentIds?.filter(isLeft) : attachmentIds;
    // What was parted from the letter under this id is no longer meant.
    turns.moved(id, { id });
    const draft = await composer.continueDraft({ ...input, ...(kept && { attachmentIds: kept }) }, begun);
    onKept();
    return draft;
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
    const saving = turns.take(() => ({ id: input.id }), ask);
    const silence = wait(SAVE_WAIT_MS, undefined, { ref: false });
    const saved = await Promise.race([saving, silence]).catch((error: unknown) => {
      if (!isOutOfReach(error)) throw error;
    });
    if (saved) return saved;
    keeping = keepHere(input, writings).catch(() => undefined);
    const kept = await keeping;
    if (!kept) return saving;
    void saving.catch(() => {}).then(onKept);
    return kept;
  }

  async function saveThere(input: Draft): Promise<PublicDraft> {
    // Their upload would be begun twice: here, and again by the move. What is forwarded may be large.
    const sizes = (input.attachmentIds ?? []).map((id) => composer.picked(id)?.size ?? 0);
    const isLarge = Boolean(input.forward) || sizes.reduce((total, size) => total + size, 0) > LARGE_FILES;
    return ((isLarge || input.copyFrom) && (await keepHere(input))) || saveInTime(input);
  }

  /** Whoever knows the letter by the id of another one must not be told that it is that one. */
  function asKnown(draft: PublicDraft, { id }: Draft): PublicDraft {
    if (!draft.shared || turns.whereOnService(id).id === draft.id) return draft;
    const { shared: _, revision: __, ...own } = draft;
    return own;
  }

  return async function save(input: Draft): Promise<PublicDraft> {
    if (input.copyFrom) return saveThere(input);
    for (;;) {
      const { id, revision }: Whereabouts = input.shared
        ? turns.whereOnService(input.id)
        : turns.whereIs(input.id);
      const row = (await load()).drafts?.find((draft) => draft.id === id);
      if (!row) {
        if (!input.shared && revision === undefined) return composer.operations.saveDraft(input);
        const base = input.shared ? input.revision : revision;
        const saved = await saveThere({ ...input, id, ...(base !== undefined && { revision: base }) });
        return asKnown(saved, input);
      }
      if (input.shared) requireSeen(row, input.revision ?? 0);
      try {
        return await composer.operations.saveDraft({ ...input, id });
      } catch (error) {
        const isGone = errorCode(error) === 'draft_conflict' && turns.whereIs(id).revision !== undefined;
        if (!isGone) throw error;
      }
    }
  };
}
