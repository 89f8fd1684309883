/*
 * Polls the sync service and keeps its last answer in memory, bound to the session token it was
 * asked with. A refresh checks the reply as a whole, stores the reported mailboxes in the profile
 * and only then replaces the answer, so new capabilities aren't shown before the mailboxes have
 * been processed. The session is checked again after the waits, because the user may sign out or
 * change meanwhile. A mailbox that has ended there is first given to `keepLetters`, and its end is
 * stored from within that call.
 */
import { type CloudConnection, liveConnection, type MailAccount } from '../../shared/accounts/account.ts';
import type { CloudMailCapabilities } from '../../shared/connected/capabilities.ts';
import { isRecord, type JsonRecord } from '../../shared/records.ts';
import { isIdentifier } from '../../shared/text.ts';
import { readMailTranslationCapabilities } from '../../shared/translation/capabilities.ts';
import type { KeepLetters } from '../compose/shared-drafts/keep-letters.ts';
import { copyJson, sameJson } from '../kit/input/json-document.ts';
import { repeatRead } from '../kit/waiting/repeated-reads.ts';
import type { ProfileDocument, ProfileStore } from '../profile/profile-document.ts';
import { changeWithoutPublishing } from '../sync/server-copy/unpublished-changes.ts';
import type { SyncSession } from '../sync/session/sync-session.ts';
import type { CloudMailClient } from './cloud-mail-client.ts';
import { invalidResponse } from './cloud-mail-errors.ts';
import { applyConnection, endConnection } from './connected-accounts.ts';
import { cloudAccount, isMailConnection, type MailConnection } from './reported-mailbox.ts';

const MAILBOX_POLL_MS = 60_000;
/** Shorter, because no mailbox can be connected before the service's first answer. */
const FIRST_ANSWER_POLL_MS = 5_000;
/**
 * The reply is filtered through this list, so providers come out in this order and unknown ones
 * are dropped.
 */
const OFFERED = ['outlook', 'yandex', 'gmail'] as const;
/**
 * Capital letters don't match, so a domain such as "Example.com" makes the reply invalid.
 */
const DOMAIN = /^[a-z0-9.-]{1,253}$/;
const FINGERPRINT = /^[0-9a-f]{64}$/;

export type BrowserProvider = (typeof OFFERED)[number];
/** The service's last successful answer. Valid for one session. */
export type Discovery = {
  token: string | undefined;
  capabilities: CloudMailCapabilities;
  ownerId?: string | undefined;
  clientIds: Partial<Record<BrowserProvider, string>>;
  imapProfileFingerprints: ReadonlyMap<string, string>;
  /**
   * In lower case. Mailboxes that need a new sign-in are included, disconnected ones aren't.
   */
  activeMailboxAddresses: ReadonlySet<string>;
  /** The ids of all connections that the service has, also of those that aren't offered. */
  connectionIds: ReadonlySet<unknown>;
  batchImapEnrollment: boolean;
};

/** The mailbox's connection if the service still has it. Otherwise the mailbox is connected like a new one. */
export const knownConnection = (
  { connectionIds }: Discovery,
  account: MailAccount | undefined,
): CloudConnection | undefined =>
  connectionIds.has(account?.cloudConnection?.id) ? account?.cloudConnection : undefined;

type Dependencies = ProfileStore & {
  client: CloudMailClient;
  accountsChanged(): void;
  /** Ends connections after their unfinished letters have been copied to this computer. They can't be listed later. */
  keepLetters: KeepLetters;
};

/** Asks the sync service for the user's connected mailboxes and stores them in the profile. */
export function createDiscovery({ load, mutate, client, accountsChanged, keepLetters }: Dependencies) {
  let discovered: Discovery | undefined;
  // The request that is under way. Calls with the same token share it instead of asking twice.
  let refreshing: { token: string | undefined; result: Promise<Discovery> } | undefined;
  /** Connections that the service has refused as unknown. */
  const refused = new Set<unknown>();
  let isStarted = false;
  const { promise: answered, resolve: noteAnswer } = Promise.withResolvers<void>();

  // Without a usable session nothing is offered. An answer for another token doesn't count, so
  // right after a change of user the state is `pending` again.
  function capabilities(sync: SyncSession | undefined): CloudMailCapabilities {
    if (!client.isUsable(sync)) return { providers: [] };
    if (discovered?.token === sync.token) return { ...discovered.capabilities };
    return { providers: [], discovery: 'pending' };
  }

  async function refresh(): Promise<Discovery | undefined> {
    const { sync } = await load();
    if (!client.isUsable(sync)) return undefined;
    // A new session doesn't wait for the request of the former one but starts its own.
    if (refreshing?.token !== sync.token) {
      const result = discover(sync).finally(() => {
        // A slow request of a former session may finish after a newer one has begun. It must not
        // clear the newer entry.
        if (refreshing?.result === result) refreshing = undefined;
      });
      refreshing = { token: sync.token, result };
    }
    return refreshing?.result;
  }

  async function discover(snapshot: SyncSession): Promise<Discovery> {
    try {
      const ask = () => client.request(snapshot, '', { kind: 'discovery' });
      const reply = await repeatRead(ask, undefined);
      const offer = readOffer(reply);
      // The profile is loaded again, because it may have changed while the service was answering.
      const loaded = await load();
      client.checkSession(loaded, snapshot, offer.ownerId);
      // When nothing is offered the profile isn't touched, and the reply needs no owner.
      const activeMailboxAddresses = offer.isAny
        ? await takeOver(loaded, snapshot, requiredOwner(offer), offer)
        : new Set<string>();
      // Storing takes time too, so the session is checked once more before the answer is kept.
      client.checkSession(await load(), snapshot, offer.ownerId);
      // Must be read before `discovered` is replaced. On the first answer it is `pending`, which
      // differs from any successful answer, so the change is announced even if no provider is
      // offered.
      const before = capabilities(snapshot);
      discovered = {
        ...offer.discovery,
        token: snapshot.token,
        ownerId: offer.ownerId,
        activeMailboxAddresses,
      };
      if (!sameJson(before, discovered.capabilities)) accountsChanged();
      // Only a successful answer releases those who wait for the first one. Later calls have no
      // effect.
      noteAnswer();
      return discovered;
    } catch (error) {
      const { sync } = await load();
      // Only a session that has had no answer yet becomes `unavailable`. If an earlier poll
      // succeeded, its answer stays in use when a later one fails. Repeated failures announce
      // nothing new, because the state is no longer `pending`.
      if (sync?.token === snapshot.token && capabilities(sync).discovery === 'pending') {
        discovered = {
          ...NOTHING_OFFERED,
          token: snapshot.token,
          capabilities: { providers: [], discovery: 'unavailable' },
        };
        accountsChanged();
      }
      throw error;
    }
  }

  /** Applies the changes to a copy first, so that an unchanged profile isn't written. */
  async function store(
    snapshot: SyncSession,
    ownerId: string,
    connections: readonly MailConnection[],
    forgotten: readonly string[] = [],
  ): Promise<void> {
    // Runs on a copy and then again on the real profile, so it must depend on nothing but its
    // arguments. Lost connections are ended first, because an account with a live connection can't
    // take a new one for the same address.
    const apply = (profile: ProfileDocument) => {
      profile.sync = { ...profile.sync, userId: ownerId };
      for (const id of forgotten) endConnection(profile, ownerId, id);
      for (const connection of connections) applyConnection(profile, connection, ownerId);
    };
    const loaded = await load();
    const copy = copyJson(loaded);
    apply(copy);
    // Most polls bring nothing new and stop here without a write.
    if (copy.sync?.userId === loaded.sync?.userId && sameJson(copy.accounts, loaded.accounts)) return;
    await mutate((profile) => {
      // The session may have changed between the load and this mutation, so it is checked inside.
      client.checkSession(profile, snapshot, ownerId);
      changeWithoutPublishing(profile, () => apply(profile));
    });
  }

  // Stores the reported connections and returns the addresses that are active at the service.
  // Connections that end here are handled first and apart, since their unfinished letters must be
  // copied while the mailbox is still connected.
  async function takeOver(
    { accounts }: ProfileDocument,
    snapshot: SyncSession,
    ownerId: string,
    { connections, discovery: { connectionIds: listed } }: Offer,
  ): Promise<ReadonlySet<string>> {
    const active = new Set<string>();
    for (const connection of connections) {
      const { email } = cloudAccount(connection, ownerId);
      if (connection.status !== 'disconnected') active.add(email.toLowerCase());
    }
    // Only live connections of this owner count. Those of another user are left alone.
    const connectedHere = accounts.flatMap((account) => {
      const connection = liveConnection(account);
      return connection?.ownerId === ownerId ? connection.id : [];
    });
    // A connection that is listed again was refused by mistake or has returned, so the refusal is
    // dropped.
    for (const id of listed) refused.delete(id);
    // A service that was restored from a backup lacks the connections made since. A short list alone doesn't prove that.
    const forgotten = connectedHere.filter((id) => refused.has(id) && !listed.has(id));
    // Connections that the service reports as disconnected but that are still live here.
    const ended = connections.filter(
      ({ id, status }) => status === 'disconnected' && connectedHere.includes(id),
    );
    const connectionIds = [...forgotten, ...ended.map(({ id }) => id)];
    if (connectionIds.length === 0) await store(snapshot, ownerId, connections);
    else {
      const end = () => store(snapshot, ownerId, ended, forgotten);
      const isStored = await keepLetters({ connectionIds, isEndedThere: true }, end).then(
        () => true,
        // The next refresh tries again.
        () => false,
      );
      // If the letters couldn't be kept, the ended connections are left out and stay live here.
      // For example, with `c1` ended and `c2` connected, only `c2` is stored, and the next refresh
      // finds `c1` again.
      const others = connections.filter((connection) => isStored || !ended.includes(connection));
      await store(snapshot, ownerId, others);
    }
    return active;
  }

  return {
    capabilities,
    refresh,
    // A refusal ends nothing by itself. The next refresh acts on it if the connection is missing
    // from the list as well.
    noteRefused: (connectionId: string): void => void refused.add(connectionId),
    /** Resolves after the service's first answer, or at once if nobody is signed in. */
    async firstAnswer(): Promise<void> {
      if (client.isUsable((await load()).sync)) await answered;
    },
    start(): void {
      // A second call would otherwise add another pair of timers.
      if (isStarted) return;
      isStarted = true;
      const run = () => void refresh().catch(() => {});
      // `unref` keeps the timer from holding the process open.
      setInterval(run, MAILBOX_POLL_MS).unref();
      // Asks only while the state is `unavailable`, so this timer does nothing more once an answer
      // has arrived.
      const runUntilAnswered = () => discovered?.capabilities.discovery === 'unavailable' && run();
      setInterval(runUntilAnswered, FIRST_ANSWER_POLL_MS).unref();
      // The intervals fire only after their first delay, so the first request is made at once.
      run();
    },
  };
}

export type MailDiscovery = ReturnType<typeof createDiscovery>;

/**
 * The map and the sets are shared by all answers that use this constant, so they must not be
 * changed.
 */
const NOTHING_OFFERED: Omit<Discovery, 'token' | 'capabilities'> = {
  clientIds: {},
  imapProfileFingerprints: new Map(),
  activeMailboxAddresses: new Set(),
  connectionIds: new Set(),
  batchImapEnrollment: false,
};

/**
 * The reply after its checks. `ownerId` may be missing here and is demanded only if `isAny` is
 * true.
 */
type Offer = {
  isAny: boolean;
  ownerId: string | undefined;
  connections: MailConnection[];
  discovery: Omit<Discovery, 'token' | 'ownerId' | 'activeMailboxAddresses'>;
};

function readOffer(reply: unknown): Offer {
  // No reply is a valid answer without any offer, not an error.
  if (reply === undefined) {
    const discovery = { ...NOTHING_OFFERED, capabilities: { providers: [] } };
    return { isAny: false, ownerId: undefined, connections: [], discovery };
  }
  if (!isRecord(reply) || !Array.isArray(reply.providers)) throw invalidResponse();
  const { ownerId, mailTranslation, personalImap, mailReminders, outlookWorkEnabled } = reply;
  const listed: readonly unknown[] = reply.providers;
  const providers = OFFERED.filter((provider) => listed.includes(provider));
  const imapDomains = readDomains(reply.imapDomains ?? []);
  const reported: unknown[] = Array.isArray(reply.connections) ? reply.connections : [];
  // Connections of providers that aren't offered are dropped. Entries that aren't records are kept
  // on purpose, so that the check below refuses the whole reply instead of hiding them.
  const connections = reported.filter(
    (connection) => !isRecord(connection) || isKnownProvider(connection.provider, providers),
  );
  const isAny =
    providers.length > 0 || imapDomains.length > 0 || personalImap === true || connections.length > 0;
  // A missing list must not pass for an empty one when mailboxes are offered.
  if (isAny && !Array.isArray(reply.connections)) throw invalidResponse();
  if (!connections.every(isMailConnection)) throw invalidResponse();
  const translation = readMailTranslationCapabilities(mailTranslation);
  return {
    isAny,
    ownerId: typeof ownerId === 'string' ? ownerId : undefined,
    connections,
    discovery: {
      connectionIds: new Set(reported.map((connection) => isRecord(connection) && connection.id)),
      clientIds: clientIdsOf(reply, providers),
      imapProfileFingerprints: readFingerprints(reply.imapProfileFingerprints ?? {}, imapDomains),
      batchImapEnrollment: reply.batchImapEnrollment === true,
      capabilities: {
        providers,
        ...(imapDomains.length > 0 && { imapDomains }),
        ...(personalImap === true && { personalImap }),
        ...(mailReminders === true && { mailReminders }),
        ...(translation && { mailTranslation: translation }),
        ...(outlookWorkEnabled === true && providers.includes('outlook') && { outlookWorkEnabled }),
      },
    },
  };
}

const isKnownProvider = (provider: unknown, offered: readonly unknown[]) =>
  provider === 'custom' || offered.includes(provider);

function requiredOwner({ ownerId }: Offer): string {
  if (!isIdentifier(ownerId)) throw invalidResponse();
  return ownerId;
}

function clientIdsOf(reply: JsonRecord, providers: readonly BrowserProvider[]): Discovery['clientIds'] {
  // The key is made from the provider, for example `outlookClientId`. A value that isn't text is
  // left out and doesn't invalidate the reply.
  const ids = providers.map((provider) => [provider, reply[`${provider}ClientId`]] as const);
  return Object.fromEntries(ids.filter(([, id]) => typeof id === 'string'));
}

function readDomains(value: unknown): string[] {
  const isList =
    Array.isArray(value) && value.every((domain) => typeof domain === 'string' && DOMAIN.test(domain));
  if (!isList) throw invalidResponse();
  return value;
}

function readFingerprints(value: unknown, domains: readonly string[]): ReadonlyMap<string, string> {
  if (!isRecord(value)) throw invalidResponse();
  return new Map(
    Object.entries(value).map(([domain, fingerprint]) => {
      // A fingerprint must belong to a domain from the same reply. One bad entry refuses the whole
      // reply, while a missing table counts as empty.
      if (!domains.includes(domain) || typeof fingerprint !== 'string' || !FINGERPRINT.test(fingerprint)) {
        throw invalidResponse();
      }
      return [domain, fingerprint];
    }),
  );
}
