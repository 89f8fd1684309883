/*
 * Signs a mailbox in through the browser and records the resulting service connection in the local
 * profile. connect() allows one sign-in at a time and hands it to run(), which starts an attempt
 * on the service, opens the browser, polls for approval, tests the access, asks the service to
 * complete and then commits the reply. The order matters: nothing in the profile changes until the
 * access has been proved and the service has answered. The variables running and isSent are shared
 * with cancel(), which works only until completion is requested. disconnect() takes the opposite
 * way and ends a connection on the service first, then in the profile.
 */
import { setTimeout as wait } from 'node:timers/promises';
import type { MailAccount, PublicMailAccount } from '../../shared/accounts/account.ts';
import { isRecord, type JsonRecord, withoutAbsent } from '../../shared/records.ts';
import { isIdentifier } from '../../shared/text.ts';
import { untilAborted } from '../../shared/until-aborted.ts';
import { errorCode } from '../../shared/user-error.ts';
import { publicAccount, validateAccount } from '../accounts/mail-account.ts';
import type { ProfileDocument, ProfileStore } from '../profile/profile-document.ts';
import type { OpenAddress } from '../shell/desktop-shell.ts';
import { serviceNow } from '../sync/service/service-clock.ts';
import type { SyncSession } from '../sync/session/sync-session.ts';
import type { CloudMailClient } from './cloud-mail-client.ts';
import { cloudError, invalidResponse, signIn } from './cloud-mail-errors.ts';
import { applyConnection, canAttach, checkPrevious, endConnection } from './connected-accounts.ts';
import { type BrowserProvider, type Discovery, knownConnection, type MailDiscovery } from './discovery.ts';
import { epochOf, readGrant } from './mailbox-operations.ts';
import { isMailConnection, type MailConnection, oauthConfig, sameAddress } from './reported-mailbox.ts';
import { isBrowserProvider, trustedAuthorizeUrl } from './trusted-sign-in.ts';

/**
 * Milliseconds between two status requests, so an approval is noticed about a second late at
 * worst, plus the time of the request.
 */
const POLL_MS = 1_000;

type BrowserConnectionInput = {
  provider: BrowserProvider;
  /** The stored account that is connected again or handed over to the service. */
  previous?: MailAccount | undefined;
  /**
   * Sent to the service only when there is no previous account, whose own address comes first.
   */
  email?: string | undefined;
  displayName?: string | undefined;
  /**
   * Counts for Outlook. If it is absent, connect() takes the kind of the previous account, then
   * 'personal'.
   */
  mailbox?: 'personal' | 'work' | undefined;
};

type Dependencies = ProfileStore & {
  client: CloudMailClient;
  discovery: MailDiscovery;
  openExternal: OpenAddress;
  /** Checks that a token from the service opens this mailbox. */
  testConnection(account: MailAccount, accessToken: string, signal: AbortSignal): Promise<unknown>;
};
/**
 * What begin() has settled about one sign-in. The later steps all work with this session and
 * owner, so a change of user in the meantime is noticed by checkSession() instead of being
 * followed.
 */
type Attempt = {
  input: BrowserConnectionInput;
  /**
   * Undefined for providers other than Outlook, which turns off the comparison in
   * replacedAccount().
   */
  mailbox: 'personal' | 'work' | undefined;
  session: SyncSession;
  server: Discovery;
  ownerId: string;
  signal: AbortSignal;
  /**
   * The attempt's address on the service. Polling, testing, completing and deleting all build on
   * it.
   */
  path: string;
};

/**
 * Connects a mailbox for all the user's devices. The user signs in through the browser, and the sync service keeps
 * the sign-in.
 */
export function createBrowserConnection(dependencies: Dependencies) {
  const { load, mutate, client, discovery, openExternal, testConnection } = dependencies;
  const { request, requireSession, checkSession } = client;
  // The controller of the sign-in in progress, or undefined when there is none. It doubles as the
  // lock that keeps a second one from starting.
  let running: AbortController | undefined;
  /** Set once the service has been asked to keep the sign-in. It can't be cancelled after that. */
  let isSent = false;

  async function begin(input: BrowserConnectionInput, mailbox: Attempt['mailbox'], signal: AbortSignal) {
    const session = await requireSession();
    const server = await untilAborted(discovery.refresh(), signal);
    const { provider, previous, email } = input;
    // A work mailbox needs a capability of its own besides the provider. If discovery gave
    // nothing, this is undefined and the error below is thrown.
    const isOffered =
      server?.capabilities.providers.includes(provider) &&
      isIdentifier(server.ownerId) &&
      (mailbox !== 'work' || server.capabilities.outlookWorkEnabled);
    if (!server || !isOffered) {
      throw cloudError(
        'Подключение этого провайдера на всех устройствах пока недоступно на сервере.',
        'MAIL_CLOUD_PROVIDER',
      );
    }
    const connection = knownConnection(server, previous);
    // Absent fields are dropped. An Outlook sign-in for which nobody named a kind has mailbox
    // 'personal' here but sends no mailbox field, while 'work' is sent even if it was only taken
    // from the previous account.
    const body = withoutAbsent({
      email: previous?.email ?? email,
      connectionId: connection?.id,
      methodEpoch: connection?.methodEpoch,
      mailbox: mailbox === 'work' ? mailbox : input.mailbox,
    });
    const reply = await request(session, `/${provider}/start`, { method: 'POST', body, signal });
    const { attemptId, expiresAt, authorizeUrl } = isRecord(reply) ? reply : {};
    // The authorize address is not checked here but in run(), where a refusal also deletes the
    // attempt that now exists on the service.
    if (!isIdentifier(attemptId) || !Number.isSafeInteger(expiresAt)) throw invalidResponse();
    const attempt: Attempt = {
      input,
      mailbox,
      session,
      server,
      signal,
      ownerId: server.ownerId ?? '',
      path: `/attempts/${attemptId}`,
    };
    return { attempt, expiresAt: Number(expiresAt), authorizeUrl };
  }

  // Polls until the service reports an outcome and returns the whole state, from which the later
  // steps read the address, the mailbox kind and the tenant. The expiry time comes from the
  // service, so it is compared with serviceNow().
  async function approved({ session, path, signal }: Attempt, expiresAt: number): Promise<JsonRecord> {
    while (serviceNow() < expiresAt) {
      const state = await request(session, path, { signal });
      const { status, error } = isRecord(state) ? state : {};
      if (status === 'ready' && isRecord(state)) return state;
      if (status === 'failed') throw attemptFailed(error);
      // An unknown status ends the sign-in at once, rather than being polled until the time runs
      // out.
      if (status !== 'pending') throw invalidResponse();
      // The signal makes this pause reject as soon as the user cancels.
      await wait(POLL_MS, undefined, { signal });
    }
    throw cloudError('Время для входа истекло. Начните подключение заново.', 'MAIL_CLOUD_EXPIRED');
  }

  /** Tests the new sign-in before it replaces anything here. */
  async function proveAccess(attempt: Attempt, account: MailAccount): Promise<void> {
    const { session, path, signal, input } = attempt;
    const options = { method: 'POST', body: {}, signal } as const;
    // For Yandex the service tries the access itself and must answer with verified set to exactly
    // true. For the others a token is fetched and tested from here.
    if (input.provider === 'yandex') {
      const reply = await request(session, `${path}/verify`, { ...options, kind: 'gateway' });
      if (!isRecord(reply) || reply.verified !== true) throw invalidResponse();
      return;
    }
    const token = readGrant(await request(session, `${path}/access-token`, options));
    await testConnection(account, token, signal);
  }

  /** Finds the account that the sign-in will replace and checks it against the latest profile. */
  async function replacedAccount({ session, ownerId, input, mailbox }: Attempt, state: JsonRecord) {
    const profile = await load();
    checkSession(profile, session, ownerId);
    const { email, tenantId } = state;
    // A state without a mailbox kind counts as 'personal'. If 'work' was asked for, 'personal'
    // doesn't equal it and the reply is refused. Without an expected kind both sides are undefined
    // and match.
    const kind = mailbox && (state.mailbox ?? 'personal');
    if (typeof email !== 'string' || kind !== mailbox) throw invalidResponse();
    const { provider, previous } = input;
    return checkPrevious(profile, previous, email, {
      provider,
      ...(mailbox && { mailbox }),
      ...(typeof tenantId === 'string' && { tenantId }),
    });
  }

  // Builds an account for the test alone; it is not stored. It takes the id of the account to be
  // replaced, and also its display name unless the caller gave one.
  function testAccount(
    { input, mailbox, server }: Attempt,
    state: JsonRecord,
    replaced?: MailAccount,
  ): MailAccount {
    const { provider, displayName = replaced?.displayName } = input;
    const tenantId = typeof state.tenantId === 'string' ? state.tenantId : undefined;
    return validateAccount(
      withoutAbsent({
        id: replaced?.id,
        provider,
        email: state.email,
        displayName,
        oauth: oauthConfig(provider, server.clientIds[provider], mailbox, tenantId),
      }),
    );
  }

  async function commit(
    { session, ownerId, input }: Attempt,
    reply: unknown,
    email: unknown,
  ): Promise<PublicMailAccount> {
    const { previous, displayName } = input;
    const connection = repliedConnection(reply);
    // Refuses another mailbox, because it could replace a different account and its password.
    if (!previous && !sameAddress(connection.email, String(email))) throw invalidResponse();
    // The session is checked again inside the mutation, because the user may have signed out or
    // changed while the service was completing the attempt.
    return mutate((profile) => {
      checkSession(profile, session, ownerId);
      const account = applyConnection(profile, connection, ownerId, { preferred: previous, displayName });
      if (!account) throw invalidResponse();
      return publicAccount(account);
    });
  }

  // Once begin() has returned, an attempt exists on the service. Everything after that runs inside
  // the try block, so a failure at any step before completion also removes the attempt.
  async function run(input: BrowserConnectionInput, mailbox: Attempt['mailbox'], signal: AbortSignal) {
    const { attempt, expiresAt, authorizeUrl } = await begin(input, mailbox, signal);
    const { session, path } = attempt;
    let isCompleted = false;
    try {
      // Keeps the browser from opening if the user cancelled while the attempt was being started.
      signal.throwIfAborted();
      const address = trustedAuthorizeUrl(authorizeUrl, input.provider, mailbox, client.origin);
      await untilAborted(openExternal(address), signal);
      const state = await approved(attempt, expiresAt);
      const replaced = await replacedAccount(attempt, state);
      await proveAccess(attempt, testAccount(attempt, state, replaced));
      // The test takes time and the profile may have changed during it, so the check is repeated.
      // Only its refusal matters here, and the result is dropped.
      await replacedAccount(attempt, state);
      // Nothing is awaited between this check and setting isSent, so cancel() can't slip in
      // between them.
      signal.throwIfAborted();
      isSent = true;
      // Sent without the signal, since the service may act on the request even if the wait for its
      // answer is broken off.
      const reply = await request(session, `${path}/complete`, { method: 'POST', body: {} });
      // Set before the commit. If storing the connection fails, the finished attempt is not
      // deleted, and the refresh below is left to pick the connection up.
      isCompleted = true;
      return await commit(attempt, reply, state.email);
    } catch (error) {
      // The service may have stored the connection although its answer was lost. Then the refresh finds it.
      if (isSent) discovery.refresh().catch(() => {});
      throw error;
    } finally {
      // Not awaited, and sent without the signal, which may already be aborted. A failure here is
      // swallowed so that it can't hide the error that ended the sign-in.
      if (!isCompleted) request(session, path, { method: 'DELETE' }).catch(() => {});
    }
  }

  return {
    async connect(input: BrowserConnectionInput): Promise<PublicMailAccount> {
      const { provider, previous } = input;
      // An Outlook account that was connected as 'work' stays 'work' when the caller names no
      // kind.
      const mailbox =
        provider === 'outlook' ? (input.mailbox ?? previous?.oauth?.mailbox ?? 'personal') : undefined;
      // A previous account must have the same provider and either be connected through the service
      // already or be one that canAttach() accepts.
      const isPossible =
        isBrowserProvider(provider) &&
        (!previous ||
          (previous.provider === provider &&
            (previous.cloudConnection || canAttach(previous, { provider, ...(mailbox && { mailbox }) }))));
      if (!isPossible) {
        throw cloudError(
          'Для этого ящика подключение на всех устройствах недоступно.',
          'MAIL_CLOUD_PROVIDER',
        );
      }
      // The lock is tested and taken without an await in between, so two calls made together can't
      // both pass.
      if (running) throw cloudError('Завершите или отмените текущий вход в почту.', 'MAIL_CLOUD_PENDING');
      const cancellation = new AbortController();
      running = cancellation;
      isSent = false;
      try {
        return await run(input, mailbox, cancellation.signal);
      } catch (error) {
        // An abort can surface as different errors, depending on the step it interrupts. The
        // caller gets one cancellation error for all of them. It also means that completion was
        // never requested, because cancel() does nothing after that.
        throw cancellation.signal.aborted
          ? cloudError('Подключение почты отменено.', 'MAIL_CLOUD_CANCELLED')
          : error;
      } finally {
        if (running === cancellation) running = undefined;
      }
    },

    // Does nothing when no sign-in is running. After completion has been requested, connect() runs
    // on to its own result.
    cancel(): void {
      if (!isSent) running?.abort();
    },

    async disconnect({ cloudConnection }: MailAccount): Promise<void> {
      const session = await requireSession();
      // A connection that belongs to another user of the service can't be ended from this session.
      if (!cloudConnection || cloudConnection.ownerId !== session.userId) throw signIn();
      const { id, ownerId, methodEpoch } = cloudConnection;
      const body = methodEpoch === undefined ? undefined : epochOf(cloudConnection);
      const store = (change: (profile: ProfileDocument) => void) =>
        mutate((profile) => {
          checkSession(profile, session, ownerId);
          change(profile);
        });
      try {
        // The service answers with the connection in its new state, which is applied to the
        // profile like any other reported connection.
        const connection = repliedConnection(await request(session, `/${id}`, { method: 'DELETE', body }));
        if (connection.id !== id) throw invalidResponse();
        await store((profile) => applyConnection(profile, connection, ownerId));
      } catch (error) {
        // The refresh runs in the background, and the caller still gets the error from the next
        // line.
        if (errorCode(error) === 'MAIL_CLOUD_METHOD_CHANGED') discovery.refresh().catch(() => {});
        // If the service no longer knows the connection, the goal is already reached. It is then
        // ended in the profile too, and the call succeeds.
        if (errorCode(error) !== 'MAIL_CLOUD_NOT_FOUND') throw error;
        await store((profile) => endConnection(profile, ownerId, id));
      }
    },
  };
}

function repliedConnection(reply: unknown): MailConnection {
  const connection = isRecord(reply) ? reply.connection : undefined;
  if (!isMailConnection(connection)) throw invalidResponse();
  return connection;
}

/**
 * Turns the service's failure code into an error for the user. A missing or unknown code ends in
 * the last, general message, so the service can add codes without breaking this.
 */
function attemptFailed(code: unknown) {
  if (code === 'mail_wrong_account')
    return cloudError('В браузере выбран другой почтовый ящик.', 'MAIL_CLOUD_MISMATCH');
  // Gives the same code as a cancellation in the app, so callers can treat both alike.
  if (code === 'mail_authorization_cancelled') {
    return cloudError('Подключение почты отменено в браузере.', 'MAIL_CLOUD_CANCELLED');
  }
  if (code === 'mail_permissions_missing') {
    return cloudError('Разрешите Velmora читать и отправлять почту в браузере.', 'MAIL_CLOUD_CONSENT');
  }
  if (code === 'mail_provider_unavailable') {
    return cloudError(
      'Почтовый провайдер временно недоступен. Повторите подключение позже.',
      'MAIL_CLOUD_UNAVAILABLE',
    );
  }
  return cloudError(
    'Провайдер не подтвердил доступ к почте. Повторите вход в браузере.',
    'MAIL_CLOUD_CONSENT',
  );
}
