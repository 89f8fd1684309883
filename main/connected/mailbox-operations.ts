/*
 * Asks the sync service for access tokens, runs mail operations through its gateway and hands
 * queued changes over to it. A request starts with `begin`, which pairs the current session with
 * the account's cloud connection, and its reply is used only after the profile has been loaded
 * again and checked, since sign-in or connection may change during the wait. Failed token requests
 * and operations pass through `refreshAfter`, which can start a new discovery. Between calls this
 * code itself keeps only the `pending` set, in memory; everything else comes from the profile or
 * the service.
 */
import { hash } from 'node:crypto';
import type { CloudConnection, MailAccount } from '../../shared/accounts/account.ts';
import { isRecord } from '../../shared/records.ts';
import { errorCode, UserError } from '../../shared/user-error.ts';
import { tokenValue } from '../accounts/sign-in-servers.ts';
import type { MutationResult } from '../changes/mail-mutation.ts';
import { sameJson } from '../kit/input/json-document.ts';
import { wasNeverConnected } from '../kit/unreached-server.ts';
import { repeatRead } from '../kit/waiting/repeated-reads.ts';
import { UnconfirmedDelivery } from '../mail/smtp/smtp-send-error.ts';
import type { ProfileStore } from '../profile/profile-document.ts';
import { serviceNow } from '../sync/service/service-clock.ts';
import type { CloudMailClient } from './cloud-mail-client.ts';
import { invalidResponse, methodChanged, mutationFailed, reconnect, signIn } from './cloud-mail-errors.ts';
import { requireReconnect } from './connected-accounts.ts';
import type { MailDiscovery } from './discovery.ts';
import { checkedReply } from './gateway-replies.ts';

/** After these errors the connected mailboxes are read again, because the service has changed them. */
const CHANGED_THERE: readonly unknown[] = [
  'MAIL_CLOUD_RECONNECT',
  'MAIL_CLOUD_NOT_FOUND',
  'MAIL_CLOUD_METHOD_CHANGED',
];

type Dependencies = ProfileStore & {
  client: CloudMailClient;
  discovery: Pick<MailDiscovery, 'refresh' | 'noteRefused'>;
};

/** The sync service's operations for one mailbox: access tokens, mail operations through the gateway, and queued changes. */
export function createMailboxOperations({ load, mutate, client, discovery }: Dependencies) {
  const { request, requireSession, checkSession, checkCurrentMethod } = client;
  /** Changes that the service has accepted but not finished. */
  const pending = new Set<string>();

  // The refresh isn't awaited and its failure is dropped, so the caller gets the original error
  // without delay. A missing mailbox is also noted as refused before the refresh starts. Errors
  // with other codes change nothing here.
  function refreshAfter(error: unknown, { id }: CloudConnection): void {
    if (errorCode(error) === 'MAIL_CLOUD_NOT_FOUND') discovery.noteRefused(id);
    if (CHANGED_THERE.includes(errorCode(error))) discovery.refresh().catch(() => {});
  }

  // Fails unless the connection belongs to the signed-in user. The connection's status isn't
  // looked at here: `getAccessToken` and `operation` check it themselves.
  async function begin(account: MailAccount) {
    const session = await requireSession();
    const connection = account.cloudConnection;
    if (!connection || connection.ownerId !== session.userId) throw signIn();
    return { session, connection };
  }

  return {
    /** The reason why the service no longer serves a mailbox: another device has disconnected it or changed its sign-in. */
    async connectionTrouble(accountId: string): Promise<UserError | undefined> {
      // If the refresh fails, the answer comes from the profile as it is already saved.
      await discovery.refresh().catch(() => {});
      const { accounts } = await load();
      const connection = accounts.find(({ id }) => id === accountId)?.cloudConnection;
      // An account that is gone and one that has lost its connection get the same reason.
      // Undefined means that the saved connection is in order.
      if (!connection) return methodChanged();
      return connection.status === 'connected' ? undefined : reconnect();
    },

    /** Requests an access token, as a replacement if `rejectedToken` is given. */
    async getAccessToken(account: MailAccount, rejectedToken?: string): Promise<string> {
      const { session, connection } = await begin(account);
      if (connection.status !== 'connected') throw reconnect();
      if (account.provider === 'yandex' || account.provider === 'custom') throw invalidResponse();
      // The rejected token itself isn't sent, only its SHA-256 hash. Without a usable
      // `rejectedToken` the member is left out, which makes this an ordinary request and not a
      // replacement.
      const body = {
        ...epochOf(connection),
        ...(tokenValue(rejectedToken) && {
          rejectedAccessTokenHash: hash('sha256', rejectedToken),
        }),
      };
      let reply: unknown;
      try {
        // Inside the `try` block, so that a failure of this check also reaches `refreshAfter`.
        checkCurrentMethod(await load(), session, account);
        // A function and not a started request, so that `repeatRead` controls when it is made.
        const lend = () => request(session, `/${connection.id}/access-token`, { method: 'POST', body });
        reply = await repeatRead(lend, undefined);
      } catch (error) {
        if (errorCode(error) === 'MAIL_CLOUD_RECONNECT') {
          // The profile is updated before the error goes on to the caller. If the update fails,
          // its own error is thrown instead and `refreshAfter` isn't reached.
          await mutate((profile) => requireReconnect(profile, session, connection));
        }
        refreshAfter(error, connection);
        throw error;
      }
      const profile = await load();
      checkCurrentMethod(profile, session, account);
      const stored = profile.accounts.find(({ id }) => id === account.id)?.cloudConnection;
      // The whole connection must equal the one that the request was made with. If its revision
      // went from 4 to 5 during the wait, the new token is dropped and the caller is told to
      // reconnect. A caller that passes an outdated copy of the account ends here too.
      if (!sameJson(stored, connection)) throw reconnect();
      return readGrant(reply);
    },

    /** Runs an operation on the mail gateway. `args` are the arguments after the account. */
    async operation(
      account: MailAccount,
      name: string,
      args: unknown[],
      signal?: AbortSignal,
    ): Promise<unknown> {
      const { session, connection } = await begin(account);
      if (connection.status !== 'connected') throw reconnect();
      const isSending = name === 'sendMessage';
      // Set once the request to send a letter has been answered. From then on any failure, such as
      // a changed session or an unreadable result, is reported as an unknown delivery, because a
      // plain error would invite a repeat and the letter could go out twice.
      let hasLeft = false;
      try {
        checkCurrentMethod(await load(), session, account);
        const body = { operation: name, args, accountId: account.id, ...epochOf(connection) };
        const options = { method: 'POST', body, signal, kind: 'gateway' } as const;
        const reply = await request(session, `/${connection.id}/operation`, options);
        hasLeft = isSending;
        const profile = await load();
        // A sent letter is reported as sent, even if the sign-in has changed meanwhile.
        if (isSending) checkSession(profile, session, connection.ownerId);
        else checkCurrentMethod(profile, session, account);
        // A sent letter must come back with a record as its result. Other operations return
        // whatever is there, undefined included, so their callers must check its form.
        const result = isRecord(reply) ? reply.result : undefined;
        if (isSending && !isRecord(result)) throw invalidResponse();
        return result;
      } catch (error) {
        refreshAfter(error, connection);
        // Reading and changing mail keeps its original error. The distinctions below matter only
        // for sending, where a repeat isn't harmless.
        if (!isSending) throw error;
        if (hasLeft || mayHaveLeft(error)) throw deliveryUnknown(error);
        // The service reached the mail server but got no answer. Its message says so.
        const isUnanswered = errorCode(error) === 'MAIL_SMTP_SEND' && error instanceof UserError;
        // Message and code stay the same; only the class changes, so that callers can tell an
        // unconfirmed delivery from a refusal.
        throw isUnanswered
          ? new UnconfirmedDelivery(error.message, { code: error.code, cause: error })
          : error;
      }
    },

    /** Passes a queued change to the service. The job id makes repeated calls idempotent. */
    async enqueueMutation(
      account: MailAccount,
      jobId: string,
      operation: string,
      args: unknown[],
      { signal }: { signal?: AbortSignal } = {},
    ): Promise<MutationResult | undefined> {
      const { session, connection } = await begin(account);
      // Owner and connection are part of the key, so a job that is pending under one connection
      // isn't looked up under another.
      const key = `${connection.ownerId}/${connection.id}/${jobId}`;
      const endpoint = `/${connection.id}/mutations`;
      // Asks about a job that the service has accepted earlier. If the service doesn't know the
      // job, it is forgotten here, and the undefined result makes the caller send it again. Other
      // errors end the call and leave the job pending.
      const lookUp = async () => {
        try {
          return await request(session, `${endpoint}/${jobId}`, { signal, kind: 'mutation' });
        } catch (error) {
          if (errorCode(error) !== 'MAIL_CLOUD_MUTATION_NOT_FOUND') throw error;
          pending.delete(key);
          return undefined;
        }
      };
      const body = { id: jobId, operation, args, accountId: account.id, ...epochOf(connection) };
      // The first call for a job posts it; a call after a pending receipt only looks it up. After
      // a restart the set is empty and the job is posted once more under the same id.
      const receipt =
        (pending.has(key) && (await lookUp())) ||
        (await request(session, endpoint, { method: 'POST', body, signal, kind: 'mutation' }));
      // Comes before the receipt is read: if the sign-in method has changed, the receipt isn't
      // acted on and the job's place in `pending` stays as it was.
      checkCurrentMethod(await load(), session, account);
      if (!isRecord(receipt) || receipt.id !== jobId) throw invalidResponse();
      // An unfinished change is reported by throwing, not by a return value. The caller is
      // expected to call again with the same job id, which then leads to a lookup.
      if (receipt.status === 'pending') {
        pending.add(key);
        throw stillPending(receipt.retryAfterMs);
      }
      // Every other status ends the wait, an unknown one included, so a further call with this id
      // posts the job again.
      pending.delete(key);
      if (receipt.status === 'applied') {
        return checkedReply(account, operation, receipt.result) as MutationResult | undefined;
      }
      throw receipt.status === 'failed' ? mutationFailed(String(receipt.error)) : invalidResponse();
    },
  };
}

export type MailboxOperations = ReturnType<typeof createMailboxOperations>;

/**
 * An absent epoch adds no member to the request at all. The comparison is with undefined, so an
 * epoch of 0 would still be sent.
 */
export const epochOf = ({ methodEpoch }: Pick<CloudConnection, 'methodEpoch'>) =>
  methodEpoch === undefined ? {} : { methodEpoch };

/**
 * Returns the token only if it is usable and hasn't expired by the service's clock. The expiry
 * must be a safe integer later than now: with `serviceNow()` at 1000, 1001 passes, while 1000 or
 * the string "1001" is refused as an invalid reply.
 */
export function readGrant(reply: unknown): string {
  const { accessToken, expiresAt } = isRecord(reply) ? reply : {};
  const isLive = Number.isSafeInteger(expiresAt) && Number(expiresAt) > serviceNow();
  if (!tokenValue(accessToken) || !isLive) throw invalidResponse();
  return accessToken;
}

/** Whether the letter may have been sent: after a missing or unreadable answer. Only a refusal rules it out. */
function mayHaveLeft(error: unknown): boolean {
  // An error without a code counts as open, because it proves nothing about the letter.
  // MAIL_CLOUD_UNAVAILABLE gives an unknown delivery if a connection had been made, but is passed
  // on unchanged if `wasNeverConnected` holds, since then nothing can have been sent.
  const code = errorCode(error);
  const isOpen =
    code === undefined || code === 'MAIL_CLOUD_UNAVAILABLE' || code === 'mail_provider_unavailable';
  return isOpen && !wasNeverConnected(error);
}

function deliveryUnknown(cause: unknown): UserError {
  const text = 'Velmora Sync не подтвердил отправку. Проверьте «Отправленные» перед повтором.';
  return new UnconfirmedDelivery(text, { code: 'MAIL_CLOUD_DELIVERY_UNKNOWN', cause });
}

/**
 * The error carries the waiting time in `retryAfterMs`, next to its code, for whoever repeats the
 * call.
 */
function stillPending(retryAfterMs: unknown): UserError {
  const text = 'Velmora Sync принял изменение и синхронизирует его с почтой.';
  // 1500 stays 1500 and -5 becomes 0; a missing value, 1.5 or a string gives 2000 milliseconds.
  const wait = Number.isSafeInteger(retryAfterMs) ? Math.max(0, Number(retryAfterMs)) : 2_000;
  return Object.assign(new UserError(text, { code: 'MAIL_MUTATION_PENDING' }), { retryAfterMs: wait });
}
