import type { DraftInput, PublicDraft } from '../../../shared/compose/draft.ts';
import { errorCode } from '../../../shared/user-error.ts';
import { waitAtMost } from '../../kit/waiting/wait-at-most.ts';
import type { Whereabouts } from '../drafts/letter-turns.ts';
import type { LocalDrafts } from '../drafts/local-drafts.ts';
import { draftOf } from '../drafts/profile-drafts.ts';
import { noteLostFiles, placeOf, publicDraft } from '../drafts/stored-draft.ts';
import type { DraftStorage } from './draft-storage.ts';
import type { LetterMoves } from './letter-moves.ts';
import { requireShown } from './next-step.ts';
import { SharedDraftError } from './shared-draft-error.ts';
import { publicSharedDraft } from './shared-draft-view.ts';

/** After this time a save returns, and the letter moves to the service in the background. */
const SAVE_WAIT_MS = 1_000;

type Draft = DraftInput & { id: string };
type Dependencies = DraftStorage & {
  moves: LetterMoves;
  localDrafts: Pick<LocalDrafts, 'saveDraft'>;
  /** Called when a draft has to be moved to the service later. */
  onKept: () => void;
};

/** Opens, saves and deletes letters. A text is saved on this computer before it moves to the service. */
export function createLetterSaving(dependencies: Dependencies) {
  const { load, turns, attachments, sessions, moves, localDrafts, onKept } = dependencies;

  /** Creates the local draft for a letter that only the service has, or for a new one that will move there. */
  async function beginHere(input: Draft): Promise<PublicDraft> {
    const { id, accountId, revision = 0, copyFrom, attachmentIds } = input;
    const profile = await load();
    const session = sessions.latest(profile);
    // The last list may not tell yet that the original was sent.
    const original = copyFrom && session?.client.find(copyFrom.id).catch(() => undefined);
    const source =
      (original && (await waitAtMost(SAVE_WAIT_MS, original))) ?? session?.drafts.get(copyFrom?.id ?? id);
    // The text can't replace a letter that was sealed with another key. This fails with the reason.
    if (source?.isUnreadable) await session?.client.get(id);
    const account = profile.accounts.find((entry) => entry.id === accountId);
    const connectionId = source?.connectionId ?? account?.cloudConnection?.id;
    if (!session || connectionId === undefined) throw new SharedDraftError(undefined, 503);
    // The last list may be older or newer than the text that the user sees.
    const shown = [session.shown.get(id), source].find((one) => one?.revision === revision);
    const named = attachmentIds?.flatMap((file) => session.client.namedFile(file) ?? []);
    const begun = {
      attachments: named ?? source?.content?.attachments ?? [],
      there:
        revision > 0
          ? placeOf({ id, connectionId, revision, writing: shown?.writing })
          : { id, connectionId },
      // The user is asked before a copy of a letter that was sent or scheduled leaves too.
      ...(copyFrom && source && source.state !== 'draft' && { sending: { is: 'apart' } as const }),
    };
    // Fetch the files of a copy now: another device may delete the original.
    const lost = copyFrom && (await attachments.bringFiles(begun).catch(() => undefined));
    if (lost) noteLostFiles(begun, lost);
    const draft = await localDrafts.saveDraft(input, { ...begun, isCopy: lost !== undefined });
    // The id may lead to another letter since an earlier conflict. From now on it means this draft.
    turns.moved(id, { id });
    return draft;
  }

  /** Moves the draft to the service. What fails or takes too long goes on in the background. */
  async function moveSoon(id: string): Promise<Error | undefined> {
    const moving = sessions.require().then((session) => turns.take(id, () => moves.move(session, id)));
    return waitAtMost(SAVE_WAIT_MS, moving).catch(() => undefined);
  }

  /** A refused save has left the text of the composer here as a separate letter, which becomes the copy. */
  function keptFrom(originalId: string): Whereabouts | undefined {
    const original = turns.whereOnService(originalId);
    const kept = turns.whereIs(original.id);
    return kept.id === original.id ? undefined : kept;
  }

  async function save(input: Draft): Promise<PublicDraft> {
    const { copyFrom, revision: _, ...text } = input;
    const kept = copyFrom && keptFrom(copyFrom.id);
    if (kept) return save({ ...text, ...kept });
    const { id, revision } = turns.whereIs(input.id, input.revision);
    const profile = await load();
    const draft = draftOf(profile, id);
    if (!draft && (input.shared || revision !== undefined)) {
      const begun = await beginHere({ ...input, id, ...(revision !== undefined && { revision }) });
      const refusal = await moveSoon(id);
      const saved = (await find(turns.whereIs(id).id)) ?? begun;
      if (!saved.shared) onKept();
      if (refusal) throw refusal;
      return saved;
    }
    requireShown(sessions.latest(profile), draft?.there, revision);
    return localDrafts.saveDraft({ ...input, id }).catch((error: unknown) => {
      // The draft has moved to the service since it was looked up above.
      const isGone = errorCode(error) === 'draft_conflict' && turns.whereIs(id).revision !== undefined;
      if (isGone) return save(input);
      throw error;
    });
  }

  /** Returns the letter from this computer, or else as the service was last known to have it. */
  async function find(id: string): Promise<PublicDraft | undefined> {
    const profile = await load();
    const draft = draftOf(profile, id);
    if (draft) return publicDraft(draft, profile);
    const session = sessions.latest(profile);
    const record = session?.drafts.get(id);
    return record && session && publicSharedDraft(record, profile, session);
  }

  return {
    save,

    async open(letter: string): Promise<PublicDraft | undefined> {
      const { id } = turns.whereOnService(letter);
      if (draftOf(await load(), id)) return find(id);
      const session = await sessions.require();
      const record = await session.client.find(id);
      if (!record) return undefined;
      session.shown.set(id, record);
      // After a refused save, `id` led to the separate letter that kept the refused text. Now the composer shows the
      // version of the service, and saves it there.
      turns.moved(id, { id, revision: record.revision });
      return publicSharedDraft(record, await load(), session);
    },

    async deleteThere(seen: { id: string; revision: number; operationId?: string }): Promise<void> {
      const { id, revision } = seen;
      const session = await sessions.require();
      // A draft that can't be opened can still be deleted.
      const record = await session.client.find(id).catch(() => undefined);
      if (record?.state === 'sent') throw new SharedDraftError('draft_sent');
      requireShown(session, record && placeOf(record), revision);
      await session.client.remove(seen);
    },
  };
}
