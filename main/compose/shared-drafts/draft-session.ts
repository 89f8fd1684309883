import type { DeliveryResult, DraftAttachmentRef } from '../../../shared/compose/draft.ts';
import { isPauseOver } from '../../kit/pause-over.ts';
import { UnreachedServer } from '../../kit/unreached-server.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import { accountSenderDisplayName } from '../../settings/sender-names.ts';
import { sameDataKey } from '../../sync/session-keeper.ts';
import type { SyncSession } from '../../sync/sync-session.ts';
import { createDraftClient, type DraftClient } from './draft-client.ts';
import { createDraftTransport } from './draft-transport.ts';
import {
  earlierDelivery,
  type SharedDraftManifest,
  type SharedDraftRecord,
  type SharedDraftSchedule,
} from './shared-draft.ts';
import { isMissing, isOutOfReach, isRefusal, SharedDraftError } from './shared-draft-error.ts';
import { accountOfDrafts, ownedConnection } from './shared-mailboxes.ts';

const REFRESH_MS = 15_000;
const DEFAULT_PROVIDERS = ['yandex'];
/** Of a service that sends no letters at their time. */
export const NO_SCHEDULING = { schedules: [], schedulingEnabled: false, managedImapScheduling: false };
export const NOT_LISTED = 'Не удалось обновить общие черновики. Повторите попытку.';

/** What is known of the drafts on the service while one person is signed in. */
export type DraftSession = {
  readonly sync: SyncSession;
  readonly userId: string;
  readonly client: DraftClient;
  /** Undecided until the first list. */
  enabled: boolean | undefined;
  providers: readonly string[];
  drafts: SharedDraftRecord[];
  /** Gone from the list without a word. The service may hide the drafts of a mailbox that was disconnected. */
  missing: SharedDraftRecord[];
  schedules: SharedDraftSchedule[];
  /** Were to leave when they were last listed, and no longer are. Another device may be disconnecting their mailbox. */
  withdrawn: SharedDraftSchedule[];
  schedulingEnabled: boolean;
  managedImapScheduling: boolean;
  error: string | undefined;
  migrationPaused: boolean;
  migrationError: string | undefined;
  nextRefresh: number;
  listing: Promise<boolean> | undefined;
  /** What a window shows of each letter. After the service was restored, the list may name another text by its revision. */
  readonly shown: Map<string, { revision: number; writing: string | undefined }>;
  /** Connections that are about to end. */
  readonly ending: Set<string>;
  /** Own changes so far. A list that was asked for before one of them is out of date. */
  changes: number;
};

type Dependencies = Pick<ProfileStore, 'load'> & {
  /** The service has sent a letter at its time, to everybody whom it was written to. */
  onSent(accountId: string, letter: SharedDraftManifest): void;
  syncOrigin: string;
  fetchImpl: typeof fetch;
};

export type DraftSessions = ReturnType<typeof createDraftSessions>;

/** Holds the one session with the service, for as long as the same person is signed in with the same key. */
export function createDraftSessions({ load, syncOrigin, fetchImpl, onSent }: Dependencies) {
  const transport = createDraftTransport({ load, origin: syncOrigin, fetchImpl });
  let current: DraftSession | undefined;
  let last: DraftSession | undefined;

  const requireSame = ({ sync }: DraftSession) => transport.requireSame(sync);

  function open(sync: SyncSession, userId: string, vaultKey: string): DraftSession {
    const ask = transport.askAs(sync);
    const client = createDraftClient({
      userId,
      vaultKey,
      ask: (method, ...request) =>
        ask(method, ...request).catch((error: unknown) => {
          // A change that is refused was made of something that is no longer so.
          if (method !== 'GET' && isRefusal(error)) expectChanges(session);
          throw error;
        }),
      async sender(connectionId) {
        await requireSame(session);
        const profile = await load();
        const account = accountOfDrafts(profile, connectionId, session);
        if (!account) throw new SharedDraftError('draft_conflict');
        const displayName = accountSenderDisplayName(profile, account.id);
        return { displayName, methodEpoch: account.cloudConnection?.methodEpoch };
      },
    });
    const session: DraftSession = {
      sync,
      userId,
      client,
      enabled: undefined,
      providers: DEFAULT_PROVIDERS,
      drafts: [],
      missing: [],
      withdrawn: [],
      ...NO_SCHEDULING,
      error: undefined,
      migrationPaused: false,
      migrationError: undefined,
      nextRefresh: 0,
      listing: undefined,
      shown: new Map(),
      ending: new Set(),
      changes: 0,
    };
    return session;
  }

  /** The service forgets the text of a letter that has left: it is still in the list from before. */
  function rememberSent(
    session: DraftSession,
    schedules: SharedDraftSchedule[],
    profile: ProfileDocument,
  ): void {
    const waiting = new Set(
      session.schedules.flatMap(({ state, operationId }) => (state === 'sent' ? [] : [operationId])),
    );
    for (const { state, operationId, draftId, connectionId, receipt } of schedules) {
      if (state !== 'sent' || !waiting.has(operationId) || receipt?.rejectedCount) continue;
      const account = accountOfDrafts(profile, connectionId, session);
      const letter = session.drafts.find(({ id }) => id === draftId)?.content;
      if (account && letter) onSent(account.id, letter);
    }
  }

  /** False when the service gave no answer. */
  async function list(session: DraftSession): Promise<boolean> {
    const { client, changes } = session;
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
      const profile = await load();
      if (session.changes !== changes) return true;
      if (scheduling) {
        rememberSent(session, scheduling.schedules, profile);
        const others = new Set(
          scheduling.schedules.flatMap((job) => (job.state === 'cancelled' ? [] : job.operationId)),
        );
        const pending = session.schedules.filter(({ state }) => state === 'pending');
        session.withdrawn = [...session.withdrawn, ...pending].filter((job) => !others.has(job.operationId));
      }
      const listed = new Set(drafts.map(({ id }) => id));
      const missing = [...session.missing, ...session.drafts].filter(({ id }) => !listed.has(id));
      Object.assign(session, { drafts, missing, ...scheduling });
      return true;
    } catch (error) {
      if (isMissing(error)) {
        const missing = [...session.missing, ...session.drafts];
        const hasKeptDrafts = session.enabled;
        Object.assign(session, { enabled: false, error: undefined, drafts: [], missing, ...NO_SCHEDULING });
        // A service that has just kept drafts may only be out of order. It is believed when it says so again.
        return !hasKeptDrafts;
      }
      session.error = NOT_LISTED;
      return !isOutOfReach(error);
    }
  }

  /** Lists what the service has, when it is time to. Everybody waits for the same list. */
  function refresh(session: DraftSession): Promise<boolean> | undefined {
    if (session.listing || !isPauseOver(session.nextRefresh, REFRESH_MS, Date.now())) return session.listing;
    const { changes } = session;
    session.listing = list(session).finally(() => {
      session.nextRefresh = session.changes === changes ? Date.now() + REFRESH_MS : 0;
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
    /** Also the last one, whose user was signed out while writing. */
    latest: (profile: ProfileDocument) => select(profile) ?? last,
    refresh,
    /** Lists what the service has from now on. Answers false when it is silent. */
    async refreshNow(session: DraftSession): Promise<boolean> {
      await session.listing;
      session.nextRefresh = 0;
      const isAnswered = (await refresh(session)) ?? false;
      // A change of this computer has made the list out of date.
      return isAnswered && session.nextRefresh === 0 ? this.refreshNow(session) : isAnswered;
    },
    requireSame,
    isCurrent: (session: DraftSession) => session === current,

    /** A file that this computer does not have, and that a draft on the service has, or had before another device changed it. */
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
          // A file is sealed for the mailbox of its draft, which the draft tells whatever has become of its text.
          return await client.readAttachment(await client.get(id), file);
        } catch (cause) {
          if (isOutOfReach(cause)) throw new UnreachedServer((cause as Error).message, { cause });
        }
      }
      return undefined;
    },

    /** The session for an operation on shared drafts. */
    async require(): Promise<DraftSession> {
      const session = select(await load());
      // Every operation looks at the record itself, so a list that is only due again isn't waited for.
      if (session && !session.enabled) await refresh(session);
      if (!session?.enabled) throw new SharedDraftError(undefined, 503);
      await requireSame(session);
      return session;
    },
  };
}

/** What this computer has just changed is known here before the next list. */
export function noteChange(
  session: DraftSession,
  draft: SharedDraftRecord,
  schedule?: SharedDraftSchedule,
): void {
  session.drafts = [draft, ...session.drafts.filter(({ id }) => id !== draft.id)];
  if (schedule) {
    const others = session.schedules.filter(({ operationId }) => operationId !== schedule.operationId);
    session.schedules = [schedule, ...others];
  }
  noteShown(session, draft);
  expectChanges(session);
}

export function noteShown({ shown }: DraftSession, { id, revision, writing }: SharedDraftRecord): void {
  shown.set(id, { revision, writing });
}

/** Has the service send the letter. What has left is no draft from then on, however long the next list takes. */
export async function sendNow(
  session: DraftSession,
  draft: SharedDraftRecord,
  sender?: Parameters<DraftClient['send']>[1],
): Promise<DeliveryResult> {
  try {
    const result = await session.client.send(draft, sender);
    noteChange(session, { ...draft, state: 'sent' });
    return result;
  } finally {
    expectChanges(session);
  }
}

/** The answer to a sending of a letter that has left already. */
export function tellSent(session: DraftSession, sent: SharedDraftRecord): DeliveryResult {
  noteChange(session, sent);
  return earlierDelivery(sent.receipt);
}

export function expectChanges(session: DraftSession): void {
  session.changes += 1;
  session.nextRefresh = 0;
}
