import type {
  MailAccount,
  MailProviderKey,
  OAuthAccount,
  PasswordAccount,
} from '../../shared/accounts/account.ts';
import { UserError } from '../../shared/user-error.ts';
import { validateAccount } from '../accounts/mail-account.ts';
import { signInKey } from '../accounts/mailbox-identity.ts';
import { orCancelled } from '../kit/or-cancelled.ts';
import type { ImapClient } from './imap/imap-client.ts';
import { isServerRefusal } from './imap/imap-failure.ts';
import { authRejected } from './imap/imap-values.ts';
import { closedBy } from './imap/kept-connections.ts';
import type { MailServiceContext } from './mail-service-context.ts';

/** An account whose servers this computer speaks to itself. */
export type DirectAccount = PasswordAccount | OAuthAccount;
type Credentials = { user: string; pass: string } | { user: string; accessToken: string };

/** In milliseconds. */
export const SERVER_PATIENCE = {
  connectionTimeout: 20_000,
  greetingTimeout: 20_000,
  /** Of silence. */
  socketTimeout: 60_000,
  /** Of signs of life without progress. */
  progressTimeout: 120_000,
};
type ServerPatience = typeof SERVER_PATIENCE;
export type ImapSettings = ServerPatience & { host: string; port: number; auth: Credentials };

type Operation<Result> = (client: ImapClient, account: DirectAccount) => Promise<Result>;
type ListOperation<Result> = (
  client: ImapClient,
  account: DirectAccount,
  signal: AbortSignal,
) => Promise<Result>;

type ClientOptions = {
  signal?: AbortSignal | undefined;
  /** It changes nothing, and can begin again when a connection that was kept turns out to be lost. */
  onlyReads?: boolean;
};

/** Runs one operation on a connection that nobody else uses meanwhile, and keeps it for the next one. */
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
    // A connection outlives the access token that it was opened with.
    identity: signInKey(direct),
    create: () => context.createImap(settings, direct.provider),
    signal,
  };
  const failure = async (error: unknown) => {
    // The failure that closing the connection caused says less than the reason for closing it.
    signal?.throwIfAborted();
    const told = await accessFailure(context, direct, settings, error);
    if (told !== error || !direct.oauth || !authRejected(error)) return told;
    const text =
      'Почтовый сервер отклонил вход. Проверьте доступ IMAP в настройках почты или войдите через браузер снова.';
    const refusal = new UserError(text, { code: 'MAIL_OAUTH_REJECTED', cause: error });
    return Object.assign(refusal, { authenticationFailed: true });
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
      // What the operation itself or the server refuses is no fault of the connection.
      giveBack(error instanceof UserError || (isServerRefusal(error) && !authRejected(error)));
      const isLost = authRejected(error) || !client.isOpen;
      if (!wasKept || !isLost || !onlyReads || signal?.aborted) throw await failure(error);
      connections.closeResting();
    }
  }
}

/**
 * Runs one operation after a sign-in of its own, for whoever wants to know whether that works. The token takes the place of
 * the one that the account's sign-in gives.
 */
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
  // The server may allow no more of them.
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
 * Like `withClient`, but answers at the deadline or the cancellation even when the server never does. A cancelled
 * operation sends nothing more, and its connection serves the next one.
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
  return orCancelled(work, signal);
}

/** The connection as given, but it takes no further command once the signal says so. */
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

/** True when a token was refused and another one is on its way. Fails when only a new sign-in helps. */
export async function noteAccessFailure(
  context: MailServiceContext,
  account: MailAccount,
  token: string | undefined,
  error: unknown,
): Promise<boolean> {
  return token !== undefined && authRejected(error) && context.rejectAccessToken(account, token);
}

export function directAccount(input: MailAccount): DirectAccount {
  const account = validateAccount(input);
  if (account.imap) return account;
  throw new UserError('Этот почтовый ящик подключён через Velmora Sync.', { code: 'VALIDATION' });
}

export async function credentials(
  context: MailServiceContext,
  account: DirectAccount,
  accessToken?: string,
): Promise<Credentials> {
  if (!account.oauth) return { user: account.username, pass: account.password };
  return { user: account.username, accessToken: accessToken ?? (await context.getAccessToken(account)) };
}

/** The token source of a program without a browser sign-in. */
export async function signInRequired({ provider }: { provider: MailProviderKey }): Promise<never> {
  if (provider === 'gmail' || provider === 'yandex') {
    throw new UserError('Войдите через браузер в настройках этого почтового аккаунта.', {
      code: 'MAIL_OAUTH_SIGNIN_REQUIRED',
    });
  }
  throw new UserError('Войдите через Microsoft в настройках этого почтового аккаунта.', {
    code: 'MICROSOFT_SIGNIN_REQUIRED',
  });
}
