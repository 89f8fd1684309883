import type { DraftAttachmentRef } from '../../../shared/compose/draft.ts';
import { UnreachedServer } from '../../kit/unreached-server.ts';
import { isPauseOver } from '../../kit/waiting/pause-over.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import { accountSenderDisplayName } from '../../settings/sender-names.ts';
import { sameDataKey } from '../../sync/session/session-keeper.ts';
import type { SyncSession } from '../../sync/session/sync-session.ts';
import { createDraftClient, type DraftClient } from './draft-client.ts';
import { createDraftTransport } from './draft-transport.ts';
import { keepSubjects } from './scheduled-subjects.ts';
import type { SharedDraftRecord, SharedDraftSchedule } from './shared-draft.ts';
import { isMissing, isOutOfReach, SharedDraftError } from './shared-draft-error.ts';
import { accountOfDrafts, ownedConnection, type SharedMailboxes } from './shared-mailboxes.ts';

const REFRESH_MS = 15_000;
const DEFAULT_PROVIDERS = ['yandex'];
/** The state of a service without scheduled sending. */
export const NO_SCHEDULING = { schedules: [], schedulingEnabled: false, managedImapScheduling: false };
export const NOT_LISTED = 'Не удалось обновить общие черновики. Повторите попытку.';

/** The drafts on the service as known here, while one person is signed in. */
export type DraftSession = SharedMailboxes & {
  readonly sync: SyncSession;
  readonly client: DraftClient;
  /** The last list, with the changes made here since. */
  drafts: Map<string, SharedDraftRecord>;
  /** The drafts of earlier lists. The service may hide those of a disconnected mailbox. */
  former: Map<string, SharedDraftRecord>;
  schedules: SharedDraftSchedule[];
  /** Schedules that were cancelled, perhaps by a device that is disconnecting their mailbox. */
  withdrawn: SharedDraftSchedule[];
  error?: string | undefined;
  migrationPaused: boolean;
  migrationError?: string | undefined;
  /** 0 after a change: the last list is outdated, and so is one that is on its way. */
  nextRefresh: number;
  listing?: Promise<boolean> | undefined;
  /** The save that a window shows of each letter. A service restored from a backup may reuse its revision. */
  readonly shown: Map<string, SharedDraftRecord>;
};

type Dependencies = Pick<ProfileStore, 'load' | 'mutate'> & {
  syncOrigin: string;
  fetchImpl: typeof fetch;
};

export type DraftSessions = ReturnType<typeof createDraftSessions>;

/** Keeps one session with the service, as long as the same person is signed in with the same key. */
export function createDraftSessions({ load, mutate, syncOrigin, fetchImpl }: Dependencies) {
  const transport = createDraftTransport({ load, origin: syncOrigin, fetchImpl });
  let current: DraftSession | undefined;
  let last: DraftSession | undefined;

  const requireSame = ({ sync }: DraftSession) => transport.requireSame(sync);

  function open(sync: SyncSession, userId: string, vaultKey: string): DraftSession {
    // After a new sign-in, the service may already hide letters that only the former session has listed.
    const before = last?.userId === userId && last.sync.vaultKey === vaultKey ? last : undefined;
    const ask = transport.askAs(sync);
    const client = createDraftClient({
      userId,
      vaultKey,
      ask: (method, ...request) =>
        ask(method, ...request).finally(() => {
          // Also after a failure: the service may have made the change, or the last list may be outdated.
          if (method !== 'GET') session.nextRefresh = 0;
        }),
      async sender(connectionId) {
        await requireSame(session);
        const profile = await load();
        const account = accountOfDrafts(profile, connectionId, session);
        if (!account) throw new SharedDraftError('draft_conflict');
        const displayName = accountSenderDisplayName(profile, account.id);
        return { displayName, methodEpoch: account.cloudConnection?.methodEpoch };
      },
      changed: (draft, schedule) => noteChange(session, draft, schedule),
    });
    const session: DraftSession = {
      sync,
      userId,
      client,
      providers: DEFAULT_PROVIDERS,
      drafts: new Map(),
      former: new Map([...(before?.former ?? []), ...(before?.drafts ?? [])]),
      withdrawn: [...(before?.withdrawn ?? []), ...(before?.schedules ?? []).filter(isPending)],
      ...NO_SCHEDULING,
      migrationPaused: false,
      nextRefresh: 0,
      shown: new Map(before?.shown),
      ending: new Set(),
    };
    return session;
  }

  /** Returns false if the service didn't tell its drafts. */
  async function list(session: DraftSession): Promise<boolean> {
    const { client } = session;
    try {
      const { drafts, providers, migrationPaused } = await client.list();
      session.enabled = true;
      session.providers = Array.isArray(providers) ? providers : DEFAULT_PROVIDERS;
      session.error = undefined;
      session.migrationPaused = migrationPaused;
      if (migrationPaused) session.migrationError = undefined;
      const scheduling = await client.listSchedules().catch((error: unknown) => {
        return isMissing(error) ? NO_SCHEDULING : undefined;
      });
      if (session.nextRefresh === 0) return true;
      if (scheduling) {
        const open = scheduling.schedules.filter(({ state }) => state !== 'cancelled');
        const pending = session.schedules.filter(isPending);
        session.withdrawn = [...session.withdrawn, ...pending].filter(
          ({ operationId }) => !open.some((job) => job.operationId === operationId),
        );
      }
      const former = new Map([...session.former, ...session.drafts]);
      Object.assign(session, { drafts, former, ...scheduling });
      // If this fails, the schedule only lacks the subjects of sent letters.
      if (scheduling?.schedulingEnabled) void keepSubjects({ load, mutate }, session).catch(() => {});
      return true;
    } catch (error) {
      if (isMissing(error)) {
        const hasKeptDrafts = session.enabled;
        Object.assign(session, { enabled: false, error: undefined, ...NO_SCHEDULING });
        // A service that had drafts until now may only have a fault. It is believed at its second answer.
        return !hasKeptDrafts;
      }
      session.error = NOT_LISTED;
      // Drafts that can't be opened here are an answer, too. A refusal isn't: there may be drafts.
      return !(error instanceof SharedDraftError || isOutOfReach(error));
    }
  }

  /** Lists the drafts if the last list is old enough. Concurrent callers share one request. */
  function refresh(session: DraftSession): Promise<boolean> | undefined {
    if (session.listing || !isPauseOver(session.nextRefresh, REFRESH_MS, Date.now())) return session.listing;
    session.nextRefresh = Date.now();
    session.listing = list(session).finally(() => {
      if (session.nextRefresh > 0) session.nextRefresh = Date.now() + REFRESH_MS;
      session.listing = undefined;
    });
    return session.listing;
  }

  function select(profile: ProfileDocument): DraftSession | undefined {
    const { sync = {}, accounts, drafts = [], leftCopies = [] } = profile;
    const { userId, vaultKey } = sync;
    const isConnected = accounts.some((account) => ownedConnection(account, userId) !== undefined);
    // The service still has records of these letters after the last mailbox was disconnected.
    const isKnown = leftCopies.length > 0 || drafts.some(({ there }) => there);
    const isUsable = transport.isUsable(sync) && (isConnected || isKnown);
    if (!isUsable || !userId || !vaultKey) current = undefined;
    else if (!current || !sameDataKey(current.sync, sync)) current = open(sync, userId, vaultKey);
    last = current ?? last;
    return current;
  }

  return {
    select,
    /** Returns the last session if the user was signed out while writing. */
    latest: (profile: ProfileDocument) => select(profile) ?? last,
    refresh,
    /** Makes a new list, whatever the age of the last one. Returns false if the service gave no answer. */
    async refreshNow(session: DraftSession): Promise<boolean> {
      await session.listing;
      session.nextRefresh = 0;
      const isAnswered = (await refresh(session)) ?? false;
      // The list is outdated if this computer has changed something meanwhile.
      return isAnswered && session.nextRefresh === 0 ? this.refreshNow(session) : isAnswered;
    },
    requireSame,
    isCurrent: (session: DraftSession) => session === current,

    /** Fetches a file from a draft that lists it, or did before another device changed the draft. */
    async fetchFile(file: Pick<DraftAttachmentRef, 'id' | 'size'>): Promise<Buffer | undefined> {
      const profile = await load();
      const session = select(profile);
      if (!session) return undefined;
      const { client } = session;
      const places = (profile.drafts ?? []).flatMap(({ there, attachments }) =>
        there && attachments?.some(({ id }) => id === file.id) ? there.id : [],
      );
      const named = client.namedFile(file.id);
      for (const id of new Set(named ? [named.draftId, ...places] : places)) {
        try {
          // The file is sealed for the draft's connection, which the record names even without its text.
          return await client.readAttachment(await client.get(id), file);
        } catch (cause) {
          if (isOutOfReach(cause)) throw new UnreachedServer((cause as Error).message, { cause });
        }
      }
      return undefined;
    },

    /** Returns the session for an operation on shared drafts, or throws. */
    async require(): Promise<DraftSession> {
      const session = select(await load());
      // Every operation fetches the record itself, so an outdated list is good enough.
      if (session && !session.enabled) await refresh(session);
      if (!session?.enabled) throw new SharedDraftError(undefined, 503);
      return session;
    },
  };
}

const isPending = ({ state }: SharedDraftSchedule) => state === 'pending';

/** Adds a change of this computer to what is known of the service, without waiting for the next list. */
export function noteChange(
  session: DraftSession,
  draft: SharedDraftRecord,
  schedule?: SharedDraftSchedule,
): void {
  session.drafts.set(draft.id, draft);
  if (schedule) {
    const others = session.schedules.filter(({ operationId }) => operationId !== schedule.operationId);
    session.schedules = [schedule, ...others];
  }
  session.shown.set(draft.id, draft);
  session.nextRefresh = 0;
}
