import type { MailAccount } from '../../../shared/accounts/account.ts';
import { untilAborted } from '../../../shared/until-aborted.ts';
import { UserError } from '../../../shared/user-error.ts';
import { signInKey } from '../../accounts/mailbox-identity.ts';
import { refusalOf } from '../../kit/mail-refusal.ts';
import type { ImapClient } from '../imap/imap-client.ts';
import { closedBy } from '../imap/kept-connections.ts';
import { type DirectAccount, directAccount } from './direct-account.ts';
import type { MailServiceContext } from './mail-service-context.ts';
import { type Credentials, type ImapSettings, SERVER_PATIENCE } from './server-settings.ts';

type Operation<Result> = (client: ImapClient, account: DirectAccount) => Promise<Result>;
type ListOperation<Result> = (
  client: ImapClient,
  account: DirectAccount,
  signal: AbortSignal,
) => Promise<Result>;

type ClientOptions = {
  signal?: AbortSignal | undefined;
  /** Whether the operation only reads. Then it can be restarted if a kept connection turns out to be lost. */
  onlyReads?: boolean;
};

/** Runs an operation on a connection of its own, which is kept for later operations. */
export async function withClient<Result>(
  context: MailServiceContext,
  account: MailAccount,
  operation: Operation<Result>,
  { signal, onlyReads = false }: ClientOptions = {},
): Promise<Result> {
  signal?.throwIfAborted();
  const direct = directAccount(account);
  const settings = await imapSettings(context, direct);
  signal?.throwIfAborted();
  const connections = context.connections.of(direct.id);
  const signIn = {
    // The connection stays valid after its access token has expired, so the key doesn't include the token.
    identity: signInKey(direct),
    credentials: settings,
    create: () => context.createImap(settings, direct.provider),
    signal,
  };
  const failure = async (error: unknown) => {
    // After a cancellation, its reason is reported instead of the resulting connection error.
    signal?.throwIfAborted();
    const reported = await accessFailure(context, direct, settings, error);
    if (reported !== error || !direct.oauth || refusalOf(error) !== 'sign-in') return reported;
    const text =
      'Почтовый сервер отклонил вход. Проверьте доступ IMAP в настройках почты или войдите через браузер снова.';
    return new UserError(text, { code: 'MAIL_OAUTH_REJECTED', cause: error });
  };
  for (;;) {
    const { client, wasKept, giveBack } = await connections.take(signIn, !onlyReads).catch(async (error) => {
      throw await failure(error);
    });
    try {
      const result = await closedBy(signal, client, () => operation(client, direct));
      giveBack(true);
      return result;
    } catch (error) {
      const refusal = refusalOf(error);
      // If the operation itself fails or the server refuses a command, the connection can still be used.
      giveBack(refusal === undefined ? error instanceof UserError : refusal !== 'sign-in');
      const isLost = refusal === 'sign-in' || !client.isOpen;
      if (!wasKept || !isLost || !onlyReads || signal?.aborted) {
        const { refused } = context.connections;
        throw await failure(refusal === 'sign-in' ? refused.noteLate(settings, error) : error);
      }
      connections.closeResting();
    }
  }
}

/** Runs an operation after a new sign-in, to test whether that works. `accessToken` replaces the account's own token. */
export async function withNewClient<Result>(
  context: MailServiceContext,
  account: MailAccount,
  operation: Operation<Result>,
  { accessToken, signal }: { accessToken?: string | undefined; signal?: AbortSignal | undefined } = {},
): Promise<Result> {
  signal?.throwIfAborted();
  const direct = directAccount(account);
  const settings = await imapSettings(context, direct, accessToken);
  signal?.throwIfAborted();
  // Idle connections are closed, because the server may allow no more.
  context.connections.of(direct.id).closeResting();
  const client = context.createImap(settings, direct.provider);
  try {
    return await closedBy(signal, client, async () => {
      await client.connect();
      signal?.throwIfAborted();
      return operation(client, direct);
    });
  } catch (error) {
    signal?.throwIfAborted();
    throw await accessFailure(context, direct, settings, error);
  } finally {
    await client.logout();
  }
}

async function imapSettings(
  context: MailServiceContext,
  account: DirectAccount,
  accessToken?: string,
): Promise<ImapSettings> {
  const { host, port } = account.imap;
  return { host, port, auth: await credentials(context, account, accessToken), ...SERVER_PATIENCE };
}

async function accessFailure(
  context: MailServiceContext,
  account: DirectAccount,
  { auth }: ImapSettings,
  error: unknown,
): Promise<unknown> {
  const token = 'accessToken' in auth ? auth.accessToken : undefined;
  if (!(await noteAccessFailure(context, account, token, error))) return error;
  return new UserError('Почтовый сервер отклонил вход. Velmora обновляет доступ.', {
    code: 'MAIL_CLOUD_AUTH_REJECTED',
    cause: error,
  });
}

/**
 * Like `withClient`, but also returns at the deadline or on cancellation if the server never answers. A cancelled
 * operation sends no further commands, and its connection is reused.
 */
export async function withListClient<Result>(
  context: MailServiceContext,
  account: MailAccount,
  operation: ListOperation<Result>,
  timeoutMs: number,
  cancelled?: AbortSignal,
): Promise<Result> {
  cancelled?.throwIfAborted();
  const deadline = new AbortController();
  const signal = cancelled ? AbortSignal.any([deadline.signal, cancelled]) : deadline.signal;
  const timer = setTimeout(() => {
    deadline.abort(new UserError('Mail list request timed out', { code: 'MAIL_LIST_TIMEOUT' }));
  }, timeoutMs);
  const listing = async (client: ImapClient, direct: DirectAccount) =>
    operation(whileWanted(client, signal), direct, signal);
  const work = withClient(context, account, listing, { signal: deadline.signal, onlyReads: true }).finally(
    () => clearTimeout(timer),
  );
  return untilAborted(work, signal);
}

/** The same connection, but it refuses commands once the signal is aborted. */
export function whileWanted(client: ImapClient, signal: AbortSignal): ImapClient {
  return new Proxy(client, {
    get(target, name) {
      const member: unknown = Reflect.get(target, name);
      if (typeof member !== 'function') return member;
      return (...args: unknown[]) => {
        signal.throwIfAborted();
        return member.apply(target, args);
      };
    },
  });
}

/** Returns true if a token was refused and is being replaced. Fails if the user has to sign in again. */
export async function noteAccessFailure(
  context: MailServiceContext,
  account: MailAccount,
  token: string | undefined,
  error: unknown,
): Promise<boolean> {
  return token !== undefined && refusalOf(error) === 'sign-in' && context.rejectAccessToken(account, token);
}

export async function credentials(
  context: MailServiceContext,
  account: DirectAccount,
  accessToken?: string,
): Promise<Credentials> {
  if (!account.oauth) return { user: account.username, pass: account.password };
  return { user: account.username, accessToken: accessToken ?? (await context.getAccessToken(account)) };
}
