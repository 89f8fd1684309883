import type {
  MailAccount,
  MailProviderKey,
  OAuthAccount,
  PasswordAccount,
} from '../../shared/accounts/account.ts';
import { UserError } from '../../shared/user-error.ts';
import { validateAccount } from '../accounts/mail-account.ts';
import { orCancelled } from '../kit/or-cancelled.ts';
import type { ImapClient } from './imap/imap-client.ts';
import { authRejected } from './imap/imap-values.ts';
import type { KeptConnections } from './imap/kept-connections.ts';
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

/** Runs one operation on a connection of its own, which ends with it. */
export async function withClient<Result>(
  context: MailServiceContext,
  account: MailAccount,
  operation: Operation<Result>,
  accessToken?: string,
  signal?: AbortSignal,
  /** Lets the next operation go on with the connection of the last one. */
  kept?: KeptConnections,
): Promise<Result> {
  signal?.throwIfAborted();
  const direct = directAccount(account);
  const auth = await credentials(context, direct, accessToken);
  signal?.throwIfAborted();
  const { host, port } = direct.imap;
  const settings = { host, port, auth, ...SERVER_PATIENCE };
  const open = kept?.take(settings);
  const client = open ?? context.createImap(settings, direct.provider);
  const close = () => client.close();
  signal?.addEventListener('abort', close, { once: true });
  let hasSucceeded = false;
  try {
    if (!open) await client.connect();
    signal?.throwIfAborted();
    const result = await operation(client, direct);
    hasSucceeded = true;
    return result;
  } catch (error) {
    // The failure that closing the connection caused says less than the reason for closing it.
    signal?.throwIfAborted();
    if ('accessToken' in auth && noteAccessFailure(context, direct, auth.accessToken, error)) {
      throw new UserError('Почтовый сервер отклонил вход. Velmora обновляет доступ.', {
        code: 'MAIL_CLOUD_AUTH_REJECTED',
        cause: error,
      });
    }
    throw error;
  } finally {
    if (kept && hasSucceeded && !signal?.aborted) kept.keep(settings, client);
    else if (!signal?.aborted) await client.logout();
    signal?.removeEventListener('abort', close);
  }
}

/** Like `withClient`, but answers at the deadline or the cancellation even when the server never does. */
export async function withListClient<Result>(
  context: MailServiceContext,
  account: MailAccount,
  operation: ListOperation<Result>,
  timeoutMs: number,
  disconnect?: AbortSignal,
): Promise<Result> {
  disconnect?.throwIfAborted();
  const deadline = new AbortController();
  const signal = disconnect ? AbortSignal.any([deadline.signal, disconnect]) : deadline.signal;
  const timer = setTimeout(() => {
    deadline.abort(new UserError('Mail list request timed out', { code: 'MAIL_LIST_TIMEOUT' }));
  }, timeoutMs);
  try {
    const work = withClient(
      context,
      account,
      (client, direct) => operation(client, direct, signal),
      undefined,
      signal,
    );
    return await orCancelled(work, signal);
  } finally {
    clearTimeout(timer);
  }
}

/** True when a lent token was refused, and so was handed back. */
export function noteAccessFailure(
  context: MailServiceContext,
  account: MailAccount,
  token: string | undefined,
  error: unknown,
): boolean {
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
