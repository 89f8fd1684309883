/*
 * Joins the stored connection, the event cache, the month loader and the event writes into one
 * object for the calendar that is signed in on this computer. Shared data is read and changed in
 * steps of the connection's queue, while the browser sign-in and the file dialog run between
 * steps, so that they don't hold up other calls. After such a wait the conditions are checked
 * again, because they may have changed. Signing in, disconnecting and choosing calendars call
 * `months.stop` before they change the cache or the connection.
 */
import { randomUUID, timingSafeEqual } from 'node:crypto';
import { UserError } from '../../../shared/user-error.ts';
import type { OAuthClient } from '../../accounts/sign-in/google-client.ts';
import type { Vault } from '../../accounts/vault.ts';
import { createGoogleCalendarCache } from './google-calendar-cache.ts';
import { listCalendars, requestCalendar } from './google-calendar-client.ts';
import { type GoogleCalendarOAuth, isCancelled } from './google-calendar-sign-in.ts';
import { createGoogleConnection, type LocalGoogleState } from './google-connection.ts';
import type { GoogleCreateOperations } from './google-event-creation.ts';
import { createGoogleEventWrites } from './google-event-writes.ts';
import { editForbidden, signInRequired } from './google-failures.ts';
import { createGoogleMonths } from './google-months.ts';
import { validOpaque } from './google-values.ts';

type Dependencies = {
  vault: Vault;
  /**
   * Separate from `vault`, so that the events can be deleted while the account stays.
   */
  cacheVault: Vault;
  oauth: GoogleCalendarOAuth;
  fetchImpl: typeof fetch;
  /** Lets the user choose a file with a client. */
  chooseClient?: () => Promise<OAuthClient | undefined>;
  getGmailClientIds: () => Promise<string[]>;
  /** Stores which events were created. Without it, none can be. */
  createOperations?: GoogleCreateOperations;
};

/** The Google Calendar of this computer's own sign-in. In this build it is read-only. */
export function createGoogleCalendarSync(dependencies: Dependencies) {
  const { vault, cacheVault, oauth, fetchImpl, chooseClient, getGmailClientIds, createOperations } =
    dependencies;
  const cache = createGoogleCalendarCache(cacheVault);
  const canChooseClient = chooseClient !== undefined;
  const connection = createGoogleConnection({
    vault,
    oauth,
    fetchImpl,
    canChooseClient,
    getGmailClientIds,
    keepsCreations: createOperations !== undefined,
  });
  const months = createGoogleMonths({ connection, cache });
  const writes = createGoogleEventWrites({
    connection,
    cache,
    fetchImpl,
    createOperations,
    stopRefresh: months.stop,
  });
  const { step, state, current, write } = connection;
  let attempt: AbortController | undefined;

  // Called before the file dialog opens and again after it closes, because a sign-in may have
  // started or finished meanwhile. A connection that needs a new sign-in doesn't block the import.
  function requireImport(): void {
    if (!chooseClient || oauth.managed) {
      throw new UserError('В этой сборке уже настроен OAuth-клиент Google Календаря.');
    }
    if (attempt || connection.status() === 'connected') {
      throw new UserError('Сначала отключите Google Календарь.');
    }
  }

  async function signIn(signal: AbortSignal, edit: boolean): Promise<LocalGoogleState> {
    // This step also loads the vault on first use, which the direct calls of `connection.status()`
    // below rely on.
    const previous = await step(current);
    if (!oauth.configured) throw new UserError('Для входа требуется настройка Google Календаря.');
    if (edit && !oauth.editingEnabled) throw editForbidden();
    // A connected account is left as it is, unless editing is requested and not yet available.
    if (connection.status() === 'connected' && (!edit || connection.editing())) return state();
    // The access token and its expiry are taken out here, so that `account`, which is written to
    // the vault below, doesn't contain them.
    const { accessToken, expiresAt, canEdit, ...account } = await oauth.authorize({ signal });
    signal.throwIfAborted();
    if (edit && !canEdit) throw editForbidden('Google не подтвердил право редактирования.');
    if (previous && !sameIdentity(previous.sub, account.sub)) {
      throw new UserError('Выберите прежний аккаунт Google или сначала отключите его в Velmora Mail.');
    }
    const calendars = await listCalendars((resource, parameters) =>
      requestCalendar(fetchImpl, accessToken, { resource, parameters, signal }),
    );
    // A cancellation is noticed up to the check after `cache.clear`. Once the write has begun, the
    // sign-in completes.
    return step(async () => {
      signal.throwIfAborted();
      months.stop();
      await cache.clear();
      signal.throwIfAborted();
      const cacheId = randomUUID();
      // Keeps the earlier choice as far as it still exists: with a, b selected and b, c now
      // listed, only b remains. A first sign-in selects nothing.
      const selectedIds = (current()?.selectedIds ?? []).filter((id) =>
        calendars.some((calendar) => calendar.id === id),
      );
      await write({
        ...account,
        cacheId,
        calendars,
        selectedIds,
        ...(edit && { canEdit: true }),
        ...(createOperations && { eventConnectionId: connection.eventConnectionId() ?? randomUUID() }),
      });
      connection.rememberToken(cacheId, { accessToken, expiresAt });
      return state();
    });
  }

  return {
    ...writes,
    getState: () => step(state),
    getMonth: months.saved,
    refreshMonth: months.refresh,

    async connect({ edit = false } = {}): Promise<LocalGoogleState> {
      if (attempt) throw new UserError('Вход в Google Календарь уже открыт в браузере.');
      const own = new AbortController();
      // Set before the first wait, so that a second call made right away is refused.
      attempt = own;
      try {
        return await signIn(own.signal, edit);
      } catch (error) {
        // The user has only cancelled.
        if (own.signal.aborted || isCancelled(error)) return await step(state);
        throw error;
      } finally {
        if (attempt === own) attempt = undefined;
      }
    },
    async cancel(): Promise<void> {
      attempt?.abort();
    },

    async disconnect(): Promise<LocalGoogleState> {
      // Aborting before the step is queued keeps a sign-in that is still in the browser from
      // storing its account afterwards.
      attempt?.abort();
      months.stop();
      return step(async () => {
        // The stored events are deleted first. If that fails, the account stays visible and the user can try again.
        await cache.clear();
        // The connection's `write` keeps an imported client, so the user needn't choose the file
        // again.
        await write(undefined);
        return state();
      });
    },

    async importClient(): Promise<LocalGoogleState> {
      await step(requireImport);
      const client = await chooseClient?.();
      return step(async () => {
        if (client) {
          requireImport();
          await connection.importClient(client);
        }
        return state();
      });
    },

    async select(calendarIds: unknown): Promise<LocalGoogleState> {
      const isList = Array.isArray(calendarIds) && calendarIds.length <= 1_000;
      if (!isList || !calendarIds.every((id) => validOpaque(id, 1_024))) {
        throw new UserError('Выберите календари из доступного списка.');
      }
      return step(async () => {
        const present = current();
        if (!present || connection.status() !== 'connected') throw signInRequired();
        const wanted = new Set(calendarIds);
        // The result follows the order of the catalogue and has no duplicates. With a, b, c
        // listed, a request for b, a, a gives a, b, and both sizes are 2. A request for a, x gives
        // only a, and 1 against 2 is refused.
        const selectedIds = present.calendars.map(({ id }) => id).filter((id) => wanted.has(id));
        if (selectedIds.length !== wanted.size) {
          throw new UserError('Список календарей изменился. Обновите повестку и повторите выбор.');
        }
        if (selectedIds.join('\n') === present.selectedIds.join('\n')) return state();
        months.stop();
        await write({ ...present, selectedIds });
        // `cacheId` hasn't changed, so the stored events of calendars that stay selected remain
        // usable.
        await cache.keepOnly(present.cacheId, (calendarId) => wanted.has(calendarId));
        return state();
      });
    },
  };
}

export type GoogleCalendarSync = ReturnType<typeof createGoogleCalendarSync>;

function sameIdentity(one: string, other: string): boolean {
  const [first, second] = [Buffer.from(one), Buffer.from(other)];
  // `timingSafeEqual` throws if the lengths differ, so they are compared first.
  return first.length === second.length && timingSafeEqual(first, second);
}
