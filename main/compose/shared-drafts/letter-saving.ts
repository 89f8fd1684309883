import type { DraftInput, PublicDraft } from '../../../shared/compose/draft.ts';
import { errorCode } from '../../../shared/user-error.ts';
import { within } from '../../kit/within.ts';
import type { LettersHere } from '../drafts/local-drafts.ts';
import { draftOf } from '../drafts/profile-drafts.ts';
import { noteLostFiles, placeOf, publicDraft } from '../drafts/stored-draft.ts';
import type { DraftSession, DraftSessions } from './draft-session.ts';
import { departureOf, refusalOf, requireSeen } from './letter-place.ts';
import type { LetterMoves } from './move-letter.ts';
import { SharedDraftError } from './shared-draft-error.ts';
import { publicSharedDraft } from './shared-draft-view.ts';

/** How long a save waits for the service. After that the letter travels in the background. */
const SAVE_WAIT_MS = 1_000;

type Draft = DraftInput & { id: string };
type Dependencies = LettersHere & {
  sessions: DraftSessions;
  letters: LetterMoves;
  /** A draft is here now that has to move to the service. */
  onKept: () => void;
};

/** Saves letters. What is typed is stored here first, and then travels to the service if that keeps the letter. */
export function createLetterSaving(dependencies: Dependencies) {
  const { load, sessions, letters, localDrafts, turns, onKept } = dependencies;

  /** The list may not know yet what has become of the letter. */
  const lookAt = (session: DraftSession, id: string) => session.client.find(id).catch(() => undefined);

  /** Keeps a letter here that only the service has, or a new one that it will keep. */
  async function beginHere(input: Draft): Promise<PublicDraft> {
    const { id, accountId, revision = 0, copyFrom, attachmentIds } = input;
    const profile = await load();
    const session = sessions.latest(profile);
    const source =
      (copyFrom && session && (await within(SAVE_WAIT_MS, lookAt(session, copyFrom.id)))) ??
      session?.drafts.find((draft) => draft.id === (copyFrom?.id ?? id));
    // A copy of what has left would leave once more.
    if (copyFrom && (source?.state === 'uncertain' || departureOf(source))) throw refusalOf(source);
    const account = profile.accounts.find((entry) => entry.id === accountId);
    const connectionId = source?.connectionId ?? account?.cloudConnection?.id;
    if (!session || connectionId === undefined) throw new SharedDraftError(undefined, 503);
    // The list may be older or newer than what the user sees.
    const shown = [session.shown.get(id), source].find((one) => one?.revision === revision);
    const named = attachmentIds?.flatMap((file) => session.client.namedFile(file) ?? []);
    const begun = {
      attachments: named ?? source?.content?.attachments ?? [],
      there:
        revision > 0
          ? placeOf({ id, connectionId, revision, writing: shown?.writing })
          : ({ is: 'planned', id, connectionId } as const),
    };
    // A copy takes its files along before its original can go.
    const lost = copyFrom && (await localDrafts.bringFiles(begun).catch(() => undefined));
    if (lost) noteLostFiles(begun, lost);
    const draft = await localDrafts.saveDraft(input, { ...begun, isCopy: lost !== undefined });
    // An earlier text may have become another letter. From now on this id means the new draft.
    turns.moved(id, { id });
    return draft;
  }

  /** Answers the letter as the service has it now, unless that takes its time. */
  async function moveSoon(id: string): Promise<PublicDraft | undefined> {
    let isAwaited = true;
    const arriving = sessions.require().then(async (session) => {
      const move = () => letters.move(session, id, () => isAwaited);
      /** What was typed while a slow service stored the letter follows at once: other devices would show half of it. */
      const moveAll = async (known?: string): Promise<boolean> => {
        if (await turns.take(() => ({ id }), move)) return true;
        const written = draftOf(await load(), id)?.updatedAt;
        return written !== undefined && written !== known && moveAll(written);
      };
      if (!(await moveAll())) return undefined;
      const profile = await load();
      const now = turns.whereIs(id);
      const record = session.drafts.find((draft) => draft.id === now.id);
      // Parted from a letter that has left, it stays here.
      const own = draftOf(profile, now.id);
      return own ? publicDraft(own, profile) : record && publicSharedDraft(record, profile, session);
    });
    try {
      return await within(SAVE_WAIT_MS, arriving);
    } catch (error) {
      // The text is stored here, and moves to the service in the background.
      if (draftOf(await load(), id)) return undefined;
      throw error;
    } finally {
      isAwaited = false;
    }
  }

  return async function save(input: Draft): Promise<PublicDraft> {
    const { shared } = input;
    for (;;) {
      const { id, revision } = turns.whereIs(input.id, input.revision);
      const profile = await load();
      const draft = draftOf(profile, id);
      if (!draft && (shared || revision !== undefined)) {
        const begun = await beginHere({ ...input, id, ...(revision !== undefined && { revision }) });
        const arrived = await moveSoon(id);
        if (!arrived) onKept();
        return arrived ?? begun;
      }
      requireSeen(draft, input.revision, sessions.latest(profile)?.shown.get(id)?.writing);
      try {
        return await localDrafts.saveDraft({ ...input, id });
      } catch (error) {
        // The service has it since it was looked for here.
        const isGone = errorCode(error) === 'draft_conflict' && turns.whereIs(id).revision !== undefined;
        if (!isGone) throw error;
      }
    }
  };
}
