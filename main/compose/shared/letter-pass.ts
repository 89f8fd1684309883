import { errorCode } from '../../../shared/user-error.ts';
import { isPauseOver } from '../../kit/pause-over.ts';
import { changeIf } from '../../profile/change-if.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { sameDataKey } from '../../sync/session-keeper.ts';
import type { LettersHere } from '../drafts/composer.ts';
import { type LeftCopy, noteLostFiles, type StoredDraft } from '../drafts/stored-draft.ts';
import type { LetterBringer } from './bring-letter.ts';
import type { DraftSession } from './draft-session.ts';
import { isLeftOver } from './letter-place.ts';
import { travelOf } from './travelling-letter.ts';

const PASS_SPACING_MS = 30_000;

type Dependencies = LettersHere & { letters: LetterBringer; accountsChanged: () => void };

/** Settles in the background what the service and this computer both know of: letters that move, end or are in doubt. */
export function createLetterPass({ load, mutate, composer, turns, letters, accountsChanged }: Dependencies) {
  let running: Promise<void> | undefined;
  /** Drafts that stay here, with all their files. */
  const whole = new Set<string>();

  function taskFor(profile: ProfileDocument, session: DraftSession, draft: StoredDraft) {
    const { id, there, updatedAt, sendingSince } = draft;
    if (!turns.isFree(id) || composer.isSending(id)) return undefined;
    if (there && sendingSince === updatedAt) return () => settleSending(session, draft, there.id);
    if (travelOf(profile, id, session, Date.now())) return () => letters.bring(session, id);
    return there && !whole.has(id) ? () => bringFilesHome(draft) : undefined;
  }

  /** The service was to send it, and its answer is missing. */
  async function settleSending(session: DraftSession, draft: StoredDraft, idThere: string): Promise<boolean> {
    const record = await letters.find(session, idThere);
    const isKnown = record?.revision === draft.there?.revision;
    if (!isKnown || (record?.state !== 'sent' && record?.state !== 'draft')) return bringFilesHome(draft);
    return changeIf(mutate, (profile) => {
      const own = profile.drafts?.find(({ id }) => id === draft.id);
      if (own?.updatedAt !== draft.updatedAt) return false;
      delete own.sendingSince;
      if (record.state === 'draft') return true;
      profile.drafts = profile.drafts?.filter((other) => other !== own) ?? [];
      const item = profile.scheduledMail?.find(({ draftId }) => draftId === own.id);
      if (item) Object.assign(item, { status: 'sent', note: '' });
      return true;
    });
  }

  /** It stays here, and another device may end the letter there. */
  async function bringFilesHome(draft: StoredDraft): Promise<boolean> {
    if (whole.has(draft.id)) return false;
    const lost = await composer.bringFiles(draft);
    whole.add(draft.id);
    return changeIf(mutate, (profile) => {
      const own = profile.drafts?.find(({ id }) => id === draft.id);
      if (!own || lost.length === 0) return false;
      noteLostFiles(own, lost);
      return true;
    });
  }

  /** It was sent or deleted here. On the service it would come back as a draft, to be sent again. */
  async function removeLeft(session: DraftSession, copy: LeftCopy): Promise<void> {
    const { there } = copy;
    const record = await letters.find(session, there.id);
    if (record && isLeftOver(there, record)) {
      await letters.remove(session, record);
      accountsChanged();
    }
    await mutate((profile) => {
      profile.leftCopies = profile.leftCopies?.filter((other) => other.there.id !== there.id) ?? [];
    });
  }

  async function run(session: DraftSession, draftIds: readonly string[]): Promise<void> {
    for (const copy of (await load()).leftCopies ?? []) {
      // The next look at the drafts tries again.
      await removeLeft(session, copy).catch(() => {});
    }
    let hasChanged = false;
    let hasFailed = false;
    for (const draftId of draftIds) {
      const profile = await load();
      if (!sameDataKey(session.sync, profile.sync)) break;
      const draft = profile.drafts?.find(({ id }) => id === draftId);
      const task = draft && taskFor(profile, session, draft);
      if (!task) continue;
      try {
        hasChanged = (await turns.take(() => ({ id: draftId }), task)) || hasChanged;
      } catch (error) {
        if (errorCode(error) === 'draft_migration_paused') session.migrationPaused = true;
        else hasFailed = true;
      }
    }
    session.migrationError =
      hasFailed && !session.migrationPaused
        ? 'Некоторые локальные черновики пока не перенесены. В Windows сохранены исходные копии.'
        : undefined;
    if (hasChanged || hasFailed) accountsChanged();
  }

  /** What has to be done, whenever the service can be reached. */
  const waiting = (profile: ProfileDocument, session: DraftSession): string[] =>
    (profile.drafts ?? []).flatMap((draft) => (taskFor(profile, session, draft) ? [draft.id] : []));

  return {
    hasWork: (profile: ProfileDocument, session: DraftSession) =>
      Boolean(profile.leftCopies?.length) || waiting(profile, session).length > 0,

    /** Begins what can be done now, unless it is too early. */
    start(profile: ProfileDocument, session: DraftSession): void {
      // A draft can't be sent while it moves, which on a dead line takes as long as the line is given to answer.
      if (!session.enabled || running || session.listing || session.error !== undefined) return;
      const draftIds = waiting(profile, session);
      // What could not be moved may have been sent or deleted since.
      if (draftIds.length === 0) session.migrationError = undefined;
      const isDue = draftIds.length > 0 && isPauseOver(session.nextMigration, PASS_SPACING_MS, Date.now());
      if (!isDue && !profile.leftCopies?.length) return;
      if (isDue) session.nextMigration = Date.now() + PASS_SPACING_MS;
      running = run(session, isDue ? draftIds : [])
        .catch(() => {})
        .finally(() => {
          running = undefined;
        });
    },
  };
}
