import { randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import type { OperationTable } from '../../../shared/bridge/operations.ts';
import type { DeliveryResult, DraftAttachmentRef, SendMessageInput } from '../../../shared/compose/draft.ts';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import { createPeriodicLoop } from '../../kit/periodic-loop.ts';
import { UnreachedServer } from '../../kit/unreached-server.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import type { SharedDraftState } from '../../state-snapshot.ts';
import { rememberRecipients } from '../drafts/compose-preferences.ts';
import type { Composer } from '../drafts/composer.ts';
import { hasMoved, MOVED, type StoredDraft, typedRecipients } from '../drafts/stored-draft.ts';
import type { ScheduledMail } from '../schedule/scheduled-mail.ts';
import { isLeaving } from './detached-drafts.ts';
import { draftsToKeep, keepDraftCopies } from './draft-copies.ts';
import { createDraftMigration } from './draft-migration.ts';
import { createDraftRecovery } from './draft-recovery.ts';
import { createDraftSessions, type DraftSession, readServiceFile } from './draft-session.ts';
import { createDraftTurns } from './draft-turns.ts';
import { createDueDrafts } from './due-drafts.ts';
import { createLeftCopies } from './left-copies.ts';
import type { SharedDraftRecord } from './shared-draft.ts';
import { isOutOfReach } from './shared-draft-error.ts';
import { createSharedDraftOperations, type SharedDraftDependencies } from './shared-draft-operations.ts';
import { sharedDraftState, sharedSchedules } from './shared-draft-view.ts';
import { draftsConnection, ownedConnection } from './shared-mailboxes.ts';
import { createSharedSaving } from './shared-saving.ts';

/** The page doesn't wait longer for the service: it is told when a slower list has come. */
const SNAPSHOT_WAIT_MS = 250;
const MOVE_AGAIN_MS = 30_000;
/** Nobody who signs out waits longer for the files of the drafts. */
const FILES_WAIT_MS = 30_000;

type Dependencies = Pick<ProfileStore, 'load' | 'mutate'> & {
  composer: Composer;
  schedule: ScheduledMail;
  origin: string;
  fetchImpl: typeof fetch;
  /** The page is to ask for the state anew. */
  accountsChanged: () => void;
  connectionTrouble: SharedDraftDependencies['connectionTrouble'];
};

/**
 * Serves every operation on drafts: those of a mailbox that is connected for all devices are kept on the sync
 * service, all others on this computer.
 */
export function createDesktopSharedDrafts(dependencies: Dependencies) {
  const { load, mutate, composer, schedule, origin, fetchImpl, accountsChanged, connectionTrouble } =
    dependencies;
  const sessions = createDraftSessions({
    load,
    origin,
    fetchImpl,
    onSent: (accountId, content) => void remember(accountId, typedRecipients(content)),
  });
  const shared = createSharedDraftOperations({
    load,
    sessions,
    composer,
    accountsChanged,
    connectionTrouble,
  });
  const turns = createDraftTurns();
  const migration = createDraftMigration({ load, mutate, composer, turns, accountsChanged });
  const leftCopies = createLeftCopies({ load, mutate, accountsChanged });
  const dueDrafts = createDueDrafts({ load, mutate, sessions, composer });
  let announced: Promise<void> | undefined;
  /** Nobody may look at the drafts for hours after the connection has come back. */
  const laterMoves = createPeriodicLoop(async () => {
    const profile = await load();
    const session = sessions.select(profile);
    const isWaiting = profile.drafts?.some(
      (draft) =>
        session &&
        !draft.keepLocal &&
        (isLeaving(profile, draft) || draftsConnection(profile, draft.accountId, session)),
    );
    if (!session || !(isWaiting || profile.leftCopies?.length)) return laterMoves.stop();
    await sessions.refresh(session);
    migration.start(profile, session);
    leftCopies.start(profile, session);
  }, MOVE_AGAIN_MS);

  const saveShared = createSharedSaving({
    load,
    mutate,
    sessions,
    shared,
    composer,
    turns,
    onKept: laterMoves.start,
    onAnswered: laterMoves.wake,
  });

  async function awaitListing(session: DraftSession): Promise<void> {
    const listing = sessions.refresh(session);
    if (!listing) return;
    const isDone = await Promise.race([
      listing.then(() => true),
      wait(SNAPSHOT_WAIT_MS, false, { ref: false }),
    ]);
    if (isDone || announced === listing) return;
    announced = listing;
    void listing.then(() => {
      if (sessions.isCurrent(session)) accountsChanged();
    });
  }

  /** Whoever is still shown a draft that has moved is told like after a conflict. */
  async function refuseMoved(id: string, message = MOVED): Promise<void> {
    if (hasMoved(await load(), id)) throw new UserError(message, { code: 'draft_conflict' });
  }

  const storedDraft = async (draftId: string) => (await load()).drafts?.find(({ id }) => id === draftId);

  /** The draft as the service has it now, when it was begun there. Its files may be nowhere else. */
  async function returnToService(draftId: string | undefined): Promise<SharedDraftRecord | undefined> {
    const session = sessions.select(await load());
    if (!session || !draftId) return undefined;
    // Its files may be on their way just now.
    const begun = () => turns.local(draftId, storedDraft);
    const isThere = (draft: StoredDraft | undefined) => draft?.continues ?? draft?.copies;
    if (!isThere(await begun())) return undefined;
    await sessions.refresh(session);
    const draft = await begun();
    const profile = await load();
    if (draft && session.enabled === undefined) {
      // The service may send letters though it lists no drafts.
      const account = profile.accounts.find(({ id }) => id === draft.accountId);
      const isOfMailbox = account && ownedConnection(account, session.userId) === draft.connectionId;
      if (isOfMailbox) await dueDrafts.claim(draft.id);
    }
    if (!draft || !session.enabled) return undefined;
    const isOfService = draftsConnection(profile, draft.accountId, session) !== undefined;
    return migration.moveNow(draft.id, session).catch((error: unknown) => {
      // All that it needs is here, and the mail server may still be reached.
      if (!(draft.continues && isOfService) && isOutOfReach(error)) return undefined;
      throw error;
    });
  }

  /** Does on the service what a composer asks of a draft that has just moved there, and nobody has changed since. */
  async function orWhereItArrived<Result>(
    draftId: string,
    here: Promise<Result>,
    there: (revision: number) => Promise<Result>,
  ): Promise<Result> {
    return here.catch(async (error: unknown) => {
      const session = sessions.selectForWriter(await load());
      const revision = session && (await migration.arrivedAs(draftId, session));
      if (errorCode(error) !== 'draft_conflict' || revision === undefined) throw error;
      return there(revision);
    });
  }

  async function sendShared(letter: SendMessageInput & { revision: number }): Promise<DeliveryResult> {
    const result = await shared.sendMessage(letter);
    await remember(letter.accountId, result.accepted);
    return result;
  }

  /** The letter has left. That nobody will be suggested next time is no failure of it. */
  async function remember(accountId: string, accepted: readonly string[]): Promise<void> {
    if (accepted.length === 0) return;
    await mutate((profile) => rememberRecipients(profile, accountId, accepted)).catch(() => {});
  }

  async function bringFiles(drafts: readonly SharedDraftRecord[]): Promise<void> {
    for (const { content } of drafts) {
      // Without a network their names are kept. The content comes when the same person signs in again.
      if (content?.attachments.length) await composer.bringFiles(content).catch(() => {});
    }
  }

  /** In the background: the letter is sent or deleted, whatever comes of its copy. */
  function removeLeftCopies(): void {
    const remove = async () => {
      const profile = await load();
      const session = sessions.select(profile);
      if (!session || !profile.leftCopies?.length) return;
      leftCopies.start(profile, session);
      laterMoves.start();
    };
    remove().catch(() => {});
  }

  return {
    /** Before a letter leaves at its time. */
    claimDue: dueDrafts.claim,

    /** A file of a draft that was begun on the service, which this computer does not have. */
    async fetchFile(file: Pick<DraftAttachmentRef, 'id' | 'size'>): Promise<Buffer | undefined> {
      const profile = await load();
      const session = sessions.selectForWriter(profile);
      const isOf = ({ attachments = [] }: { attachments?: DraftAttachmentRef[] }) =>
        attachments.some(({ id }) => id === file.id);
      const begun = profile.drafts?.find((draft) => draft.continues && isOf(draft))?.continues;
      const source = begun ?? session?.drafts.find(({ content }) => content && isOf(content));
      if (!session || !source) return undefined;
      return readServiceFile(session, source.id, file).catch((cause: Error) => {
        throw new UnreachedServer(cause.message, { cause });
      });
    },

    async state(profile: ProfileDocument): Promise<SharedDraftState> {
      await migration.settleStranded(profile);
      const session = sessions.select(profile);
      if (session) {
        await awaitListing(session);
        await sessions.requireSame(session);
        migration.start(profile, session);
        leftCopies.start(profile, session);
        if (session.error !== undefined) laterMoves.start();
      }
      return sharedDraftState(profile, session);
    },

    /** Before the user signs out, or disconnects this one mailbox. */
    async keepCopies(accountId?: string): Promise<void> {
      const profile = await load();
      const session = sessions.select(profile);
      if (!session) return;
      const drafts = draftsToKeep(profile, session, accountId);
      if (drafts.length === 0) return;
      await Promise.race([bringFiles(drafts), wait(FILES_WAIT_MS, undefined, { ref: false })]);
      await mutate((newest) => keepDraftCopies(newest, session, drafts));
    },

    operations: {
      async saveDraft(input) {
        const draft = { ...input, id: input.id ?? randomUUID() };
        if (input.shared || input.copyFrom) return saveShared(draft);
        const saving = turns.write(draft.id, (id) => composer.operations.saveDraft({ ...input, id }));
        return orWhereItArrived(draft.id, saving, (revision) =>
          saveShared({ ...draft, shared: true, revision }),
        );
      },

      async sendMessage(input) {
        const revision = input.revision || (await returnToService(input.draftId))?.revision;
        if (revision) return sendShared({ ...input, revision });
        const send = async (letter: SendMessageInput) => {
          const result = await composer.operations.sendMessage(letter);
          removeLeftCopies();
          return result;
        };
        if (input.draftId === undefined) return send(input);
        const sending = turns.local(input.draftId, async (draftId) => {
          await refuseMoved(draftId, 'Откройте общий черновик перед отправкой.');
          return send({ ...input, draftId });
        });
        return orWhereItArrived(input.draftId, sending, (arrived) =>
          sendShared({ ...input, revision: arrived }),
        );
      },

      async deleteDraft(input) {
        if (typeof input !== 'string') return shared.deleteDraft(input);
        const deleting = turns.local(input, async (id) => {
          await refuseMoved(id);
          await composer.operations.deleteDraft(id);
          removeLeftCopies();
        });
        return orWhereItArrived(input, deleting, (revision) => shared.deleteDraft({ id: input, revision }));
      },

      getSharedDraft: shared.getSharedDraft,
      ...createDraftRecovery({ load, mutate }),

      async scheduleDraft(input) {
        const scheduleThere = async (revision: number) => {
          await shared.scheduleDraft({ ...input, revision });
          return undefined;
        };
        if (input.revision !== undefined) return scheduleThere(input.revision);
        const scheduling = turns.local(input.id, async (id) => {
          await refuseMoved(id);
          return schedule.operations.scheduleDraft({ ...input, id });
        });
        return orWhereItArrived(input.id, scheduling, scheduleThere);
      },

      async listScheduledMail() {
        const profile = await load();
        await migration.settleStranded(profile);
        const session = sessions.select(profile);
        const [local] = await Promise.all([
          schedule.operations.listScheduledMail(),
          session && sessions.refresh(session),
        ]);
        if (!session) return local;
        await sessions.requireSame(session);
        return [...sharedSchedules(profile, session), ...local];
      },

      async rescheduleScheduledMail(input) {
        const { operationId, revision = 0 } = input;
        if (operationId !== undefined) return shared.changeSchedule({ ...input, operationId, revision });
        return turns.local(input.draftId, () => schedule.operations.rescheduleScheduledMail(input));
      },

      async cancelScheduledMail(input) {
        if (typeof input !== 'string') return shared.changeSchedule(input);
        await schedule.operations.cancelScheduledMail(input);
        // Whoever takes back a letter that has just moved must not think that it stays: the service would send it.
        await refuseMoved(turns.idOf(input), 'Запланированное письмо изменилось. Обновите список.');
      },
    } satisfies Partial<OperationTable>,
  };
}
