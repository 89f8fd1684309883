/*
 * Holds the connection to one Google account in memory and in the vault, and supplies requests
 * with access tokens. Work passed to `step` runs one at a time, after the vault has been loaded.
 * `state`, `status` and `current` read only memory, so they are meaningful once a step has run.
 * `cacheId` ties tokens and running work to one sign-in: when it changes, older work is stopped by
 * `requireSame`. Requests to Google run between steps, and their results are checked against the
 * current connection before they are stored.
 */
import { randomUUID } from 'node:crypto';
import type { GoogleCalendarState } from '../../../shared/calendar/google-calendar.ts';
import { withoutAbsent } from '../../../shared/records.ts';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import type { OAuthClient } from '../../accounts/sign-in/google-client.ts';
import type { Vault } from '../../accounts/vault.ts';
import { createSerialQueue } from '../../kit/waiting/serial-queue.ts';
import { type AskCalendar, requestCalendar } from './google-calendar-client.ts';
import { type CatalogEntry, isEditRole } from './google-calendar-entry.ts';
import type { GoogleCalendarOAuth } from './google-calendar-sign-in.ts';
import type { Editing } from './google-event-rights.ts';
import { APP_PERMISSION_LOST, signInRequired } from './google-failures.ts';

/**
 * A token this close to its end counts as expired, so that it doesn't run out on the way. With 31
 * seconds left it is still used, with 30 it is renewed.
 */
const TOKEN_RESERVE_MS = 30_000;

export type GoogleCalendarConnection = {
  /** The permanent id of the account, whose address may change. */
  sub: string;
  email: string;
  /**
   * A refresh token works only with the client it was issued to, so `status` compares this with
   * the client in use.
   */
  clientId: string;
  /** Missing if Google requires a new sign-in. */
  refreshToken?: string;
  /** Changes with every sign-in, which invalidates the stored events. */
  cacheId: string;
  calendars: CatalogEntry[];
  selectedIds: string[];
  /** Identifies the connection for changes of events. It survives a new sign-in. */
  eventConnectionId?: string;
  /** Whether Google allows changing events. */
  canEdit?: boolean;
};
/**
 * The omitted fields are added by the desktop calendar, which knows whether the sync service is
 * involved.
 */
export type LocalGoogleState = Omit<GoogleCalendarState, 'source' | 'syncOwner' | 'canConnectViaSync'>;

type Dependencies = {
  vault: Vault;
  oauth: GoogleCalendarOAuth;
  fetchImpl: typeof fetch;
  canChooseClient: boolean;
  /** Whether created events are recorded. */
  keepsCreations: boolean;
  getGmailClientIds: () => Promise<string[]>;
};
/**
 * Kept in memory only, so the first request after a restart has to renew it.
 */
type Token = { cacheId: string; accessToken: string; expiresAt: number };

/** Stores the connection and its tokens. Changes are queued, but the queue never waits for Google. */
export function createGoogleConnection(dependencies: Dependencies) {
  const { vault, oauth, fetchImpl, canChooseClient, getGmailClientIds, keepsCreations } = dependencies;
  const serial = createSerialQueue();
  let isLoaded = false;
  let connection: GoogleCalendarConnection | undefined;
  let desktopClient: OAuthClient | undefined;
  let token: Token | undefined;
  // The renewal in progress, if there is one. Requests that need a token at the same time share
  // it.
  let rotation: { cacheId: string; token: Promise<string> } | undefined;

  // Work must not wait for another `step`, because the queue would then wait for itself. Inside a
  // step, call `write` directly.
  function step<Result>(work: () => Result | Promise<Result>): Promise<Result> {
    return serial(async () => {
      if (!isLoaded) await loadStored();
      return work();
    });
  }

  async function loadStored(): Promise<void> {
    const stored = await vault.read();
    connection = stored.connection as GoogleCalendarConnection | undefined;
    desktopClient = stored.desktopClient as OAuthClient | undefined;
    if (desktopClient && !oauth.managed) {
      // A Gmail account added since then may use the same Google project.
      oauth.takeLocalClient(oauth.validateLocalClient(desktopClient, await getGmailClientIds()));
    }
    // Set last, so that after a failed read the next step tries to load again.
    isLoaded = true;
  }

  // The vault is written before memory changes, so a failed write leaves the connection as it was.
  // By default the imported client is kept, even when the connection is removed.
  async function write(next: GoogleCalendarConnection | undefined, client = desktopClient): Promise<void> {
    const content = { ...(next && { connection: next }), ...(client && { desktopClient: client }) };
    if (next || client) await vault.write({ accounts: [], ...content });
    else await vault.clear();
    connection = next;
    desktopClient = client;
    if (!next) token = undefined;
  }

  function status(): LocalGoogleState['status'] {
    if (!oauth.configured) return 'unavailable';
    if (!connection) return 'disconnected';
    // A stored account whose refresh token is gone, or belongs to another client, keeps its data
    // but needs a new sign-in.
    return connection.refreshToken && connection.clientId === oauth.clientId ? 'connected' : 'reauthorize';
  }

  const mayAskToEdit = () => oauth.editingEnabled === true;
  const supportsEventWrites = () => keepsCreations && mayAskToEdit();
  // A connection stored without an id of its own uses its `cacheId`. The next sign-in then stores
  // that value as the lasting id.
  const eventConnectionId = () => connection?.eventConnectionId ?? connection?.cacheId;

  function editing(): Editing | undefined {
    const isAllowed = status() === 'connected' && mayAskToEdit() && connection?.canEdit;
    return isAllowed ? { email: connection?.email ?? '', keepsCreations } : undefined;
  }

  function state(): LocalGoogleState {
    const now = status();
    const canEdit = editing() !== undefined;
    const writesTo = canEdit && supportsEventWrites() ? eventConnectionId() : undefined;
    // A managed client can't be replaced, and neither can one that a working connection depends
    // on.
    const canImport = canChooseClient && !oauth.managed && (!connection || now !== 'connected');
    return {
      status: now,
      ...(connection && { email: connection.email }),
      calendars: (connection?.calendars ?? []).map(({ accessRole, ...calendar }) => ({
        ...calendar,
        ...(canEdit && isEditRole(accessRole) && { canEdit }),
      })),
      selectedIds: [...(connection?.selectedIds ?? [])],
      ...(canImport && { canImportClient: true }),
      ...(supportsEventWrites() && { supportsEventWrites: true }),
      ...(writesTo && { eventConnectionId: writesTo }),
      ...(canEdit && { canEdit }),
      ...(connection && !canEdit && mayAskToEdit() && now !== 'unavailable' && { canEnableEditing: true }),
    };
  }

  // Takes the connection that some work began with and returns the present one. Callers should
  // build on the result, since the selection, for example, may have changed meanwhile.
  function requireSame({ cacheId }: GoogleCalendarConnection): GoogleCalendarConnection {
    if (connection?.cacheId !== cacheId || status() !== 'connected') {
      throw new UserError(APP_PERMISSION_LOST, { code: 'GOOGLE_CALENDAR_CANCELLED' });
    }
    return connection;
  }

  /** Returns a token for the connection that the work started with. `failed` is a token that Google has refused. */
  async function tokenFor(started: GoogleCalendarConnection, failed?: string): Promise<string> {
    const { cacheId } = started;
    const isFresh =
      token?.cacheId === cacheId &&
      token.accessToken !== failed &&
      token.expiresAt - Date.now() > TOKEN_RESERVE_MS;
    if (isFresh && token) return token.accessToken;
    if (rotation?.cacheId !== cacheId) {
      const own = { cacheId, token: rotate(started) };
      rotation = own;
      const forget = () => {
        // A new sign-in may have started its own renewal by now, which must not be forgotten here.
        if (rotation === own) rotation = undefined;
      };
      // Handling both outcomes keeps this side branch from raising an unhandled rejection. The
      // failure itself reaches the callers through `rotation.token`.
      own.token.then(forget, forget);
    }
    return rotation.token;
  }

  async function rotate(started: GoogleCalendarConnection): Promise<string> {
    // Only the check is queued. The request to Google runs outside the queue, so a slow answer
    // doesn't block other steps.
    const grant = await oauth.refresh(await step(() => requireSame(started)));
    return step(async () => {
      // The user may have disconnected or signed in again during the request. The new token is
      // then dropped.
      const current = requireSame(started);
      const { refreshToken = current.refreshToken } = grant;
      // Only an explicit false withdraws the right to edit. An absent or true value leaves the
      // stored one, so a renewal can't grant it.
      const canEdit = grant.canEdit === false ? false : current.canEdit;
      // If Google sends no new refresh token and the rights are the same, nothing is written to
      // the disk.
      if (refreshToken !== current.refreshToken || canEdit !== current.canEdit) {
        await write({ ...current, ...withoutAbsent({ refreshToken, canEdit }) });
      }
      rememberToken(started.cacheId, grant);
      return grant.accessToken;
    });
  }

  function rememberToken(cacheId: string, grant: Omit<Token, 'cacheId'>): void {
    token = { cacheId, accessToken: grant.accessToken, expiresAt: grant.expiresAt };
  }

  return {
    step,
    state,
    status,
    current: () => connection,
    /** The rights to change events, or undefined. */
    editing,
    supportsEventWrites,
    eventConnectionId,
    tokenFor,
    write: (next: GoogleCalendarConnection | undefined) => write(next),
    rememberToken,
    async importClient(chosen: OAuthClient): Promise<void> {
      const client = oauth.validateLocalClient(chosen, await getGmailClientIds());
      if (!client) {
        throw new UserError(
          'Для календаря нужен OAuth-клиент из отдельного проекта Google Cloud, который не используется для Gmail.',
        );
      }
      await write(connection, client);
      // Comes after the write, so that a client which couldn't be stored isn't used either.
      oauth.takeLocalClient(client);
    },
    /** Takes effect in memory even if the disk fails, because revoked access must not be used. */
    async requireNewSignIn(): Promise<void> {
      if (!connection) return;
      const { refreshToken: _, ...rest } = connection;
      // The new id stops running work and detaches the stored events. The account, its calendars
      // and the selection stay for the next sign-in.
      connection = { ...rest, cacheId: randomUUID() };
      token = undefined;
      await write(connection);
    },

    /** Requests a resource, and repeats the request once with a new token if Google refuses the current one. */
    ask(started: GoogleCalendarConnection, signal: AbortSignal): AskCalendar {
      return async (resource, parameters) => {
        signal.throwIfAborted();
        const request = { resource, parameters, signal };
        const first = await tokenFor(started);
        try {
          return await requestCalendar(fetchImpl, first, request);
        } catch (error) {
          // Other failures, such as a lost network, are passed on, because a new token wouldn't
          // help.
          if (errorCode(error) !== 'GOOGLE_CALENDAR_ACCESS_TOKEN') throw error;
        }
        // Naming the refused token forces a renewal, unless another request has already obtained a
        // newer one, which is then used.
        const second = await tokenFor(started, first);
        return requestCalendar(fetchImpl, second, request).catch((error) => {
          // If even the renewed token is refused, repeating is pointless and the user has to sign
          // in.
          throw errorCode(error) === 'GOOGLE_CALENDAR_ACCESS_TOKEN' ? signInRequired() : error;
        });
      };
    },
  };
}

export type GoogleConnection = ReturnType<typeof createGoogleConnection>;
