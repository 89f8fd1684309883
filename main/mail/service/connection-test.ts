/*
 * Tries the IMAP server of an account and then its SMTP server, and stops at the first failure.
 * `connectionCheckError` turns the raw error into a message with protocol, address, encryption and
 * a likely reason, chosen by `refusedSignIn` or `failureReason`. Cancellations and errors of the
 * browser or Microsoft sign-in keep their original form. When both servers have accepted the
 * account, the remembered refusals are cleared.
 */
import type { MailAccount, PublicMailAccount } from '../../../shared/accounts/account.ts';
import type { ServerConfig } from '../../../shared/accounts/presets.ts';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import { publicAccount } from '../../accounts/mail-account.ts';
import { refusalOf } from '../../kit/mail-refusal.ts';
import { smtpTransport } from '../smtp/smtp-connection.ts';
import { type DirectAccount, directAccount } from './direct-account.ts';
import { withNewClient } from './mail-connection.ts';
import type { MailServiceContext } from './mail-service-context.ts';

type Protocol = 'IMAP' | 'SMTP';

/** A failed check. Its message never includes the server's own text, which may contain the password. */
class ConnectionCheckError extends UserError {
  readonly protocol: Protocol;
  /**
   * Lets callers tell refused credentials from other failures without reading the message.
   */
  readonly authenticationFailed: boolean;

  constructor(message: string, protocol: Protocol, authenticationFailed: boolean, cause: unknown) {
    super(message, { code: 'MAIL_CONNECTION_CHECK', cause });
    this.protocol = protocol;
    this.authenticationFailed = authenticationFailed;
  }
}

/** Signs in to both servers of an account without sending or changing anything. */
export async function testConnection(
  context: MailServiceContext,
  input: MailAccount,
  accessToken?: string,
  signal?: AbortSignal,
): Promise<{ ok: true; account: PublicMailAccount }> {
  // Fails before any connection if the account has no IMAP server of its own.
  const account = directAccount(input);
  try {
    // Exchange accepts a wrong sign-in and refuses only the next command, so one is sent.
    await withNewClient(context, account, (client) => client.namespace(), { accessToken, signal });
  } catch (error) {
    // An aborted connection also ends up here as an error. The caller's reason is thrown instead,
    // so that a cancellation isn't reported as a server problem.
    signal?.throwIfAborted();
    throw connectionCheckError('IMAP', account, error);
  }
  try {
    await verifySmtp(context, account, accessToken, signal);
  } catch (error) {
    signal?.throwIfAborted();
    throw connectionCheckError('SMTP', account, error);
  }
  // Drops the refusals and pauses of all accounts, not just this one. Otherwise a pause from
  // earlier failures could still hold back sign-ins that would work now.
  context.connections.refused.forgetAll();
  return { ok: true, account: publicAccount(account) };
}

async function verifySmtp(
  context: MailServiceContext,
  account: DirectAccount,
  accessToken: string | undefined,
  signal: AbortSignal | undefined,
): Promise<void> {
  // Separate from the caller's signal, so ending the check here doesn't look like a cancellation
  // to `testConnection`.
  const ended = new AbortController();
  // Aborting destroys the socket, so that the check doesn't wait for the server to close the connection.
  const lifetime = signal && AbortSignal.any([signal, ended.signal]);
  // Without a signal from the caller, `lifetime` is undefined and `transport.close()` alone ends
  // the connection.
  const transport = await smtpTransport(context, account, accessToken, lifetime);
  try {
    await transport.verify();
    // A check that succeeded just as the caller cancelled still counts as cancelled.
    signal?.throwIfAborted();
  } finally {
    // Runs after success and failure alike, so no connection outlives the check.
    ended.abort();
    transport.close();
  }
}

/** A short message with the server and the most likely reason. */
function connectionCheckError(protocol: Protocol, account: DirectAccount, error: unknown): unknown {
  // These codes concern the sign-in at the provider, not the server settings. They pass unchanged,
  // so that callers still see for example `MICROSOFT_SIGNIN_REQUIRED`.
  if (/^(MAIL_OAUTH_|MICROSOFT_)/.test(errorCode(error) ?? '')) return error;
  const server = protocol === 'IMAP' ? account.imap : account.smtp;
  const refused = refusalOf(error) === 'sign-in';
  const reason = refused ? refusedSignIn(protocol, account) : failureReason(protocol, server, error);
  const message = `${protocol} ${serverAddress(server)} (${tlsMode(server)}): ${reason}`;
  return new ConnectionCheckError(message, protocol, refused, error);
}

export function serverAddress({ host, port }: ServerConfig): string {
  // An IPv6 address contains colons itself, so brackets separate it from the port: `::1` with port
  // 993 becomes `[::1]:993`.
  return host.includes(':') ? `[${host}]:${port}` : `${host}:${port}`;
}

export function tlsMode({ secure }: ServerConfig): 'TLS' | 'STARTTLS' {
  return secure ? 'TLS' : 'STARTTLS';
}

function refusedSignIn(protocol: Protocol, { provider, oauth }: DirectAccount): string {
  // Has to come before the general OAuth answer, which would otherwise also catch this case. It
  // covers IMAP alone, because the advice is about the mailbox's IMAP settings.
  if (oauth && provider === 'yandex' && protocol === 'IMAP') {
    return 'Яндекс отклонил доступ к ящику. Откройте этот же ящик в веб-версии Яндекс Почты. В настройках «Почтовые программы» включите IMAP и «Пароли приложений и OAuth-токены», сохраните изменения и повторите вход.';
  }
  if (oauth) return 'сервер отклонил вход. Проверьте разрешения приложения у провайдера.';
  const access = protocol === 'IMAP' ? 'доступ к IMAP' : 'разрешение на отправку через SMTP';
  return `сервер отклонил вход. Проверьте имя пользователя, пароль и ${access}.`;
}

/** The first matching rule determines the reason. */
function failureReason(protocol: Protocol, server: ServerConfig, error: unknown): string {
  const code = errorCode(error) ?? '';
  const chain = causes(error);
  const text = chain.map(({ message }) => message).join('\n');
  // The chain runs from the outer error to its innermost cause, and the last known code is taken.
  // If an `ESOCKET` error wraps one with `DEPTH_ZERO_SELF_SIGNED_CERT`, `code` names the socket
  // but this names the certificate, so the certificate rule below applies.
  const underlyingCode = chain.map(errorCode).findLast((known) => known !== undefined) ?? code;

  if (refusalOf(error) === 'for now') {
    return 'сервер временно ограничил вход. Повторите позже, пароль менять не нужно.';
  }
  if (/^(ENOTFOUND|EAI_AGAIN|ENODATA|EDNS)$/.test(code)) {
    return 'не удалось найти сервер по имени. Проверьте адрес и подключение к рабочей сети или VPN.';
  }
  if (
    /CERT|SELF_SIGNED|UNABLE_TO_VERIFY|UNABLE_TO_GET_ISSUER/.test(underlyingCode) ||
    /certificate|unable to verify/i.test(text)
  ) {
    return 'не удалось проверить сертификат. Уточните имя сервера и настройки доверия у администратора.';
  }
  // Port 587 usually begins unencrypted and switches with STARTTLS. With TLS from the start, even
  // a timeout suggests the wrong mode: `ETIMEDOUT` leads to the advice below here, but to the
  // timeout message on port 465.
  const usualStartTls = protocol === 'SMTP' && server.port === 587 && server.secure;
  if (
    usualStartTls &&
    (/^(ERR_SSL_.*|ETLS|ETIMEDOUT|ECONNRESET|ESOCKET)$/.test(code) ||
      /timeout|wrong version number/i.test(text))
  ) {
    return 'не удалось установить TLS. Если сервер использует обычные настройки порта 587, выберите STARTTLS.';
  }
  // Stands before the timeout rule, so a handshake that ran out of time is reported as a TLS
  // problem.
  if (
    /^(ETLS$|ERR_SSL_|ERR_TLS_)/.test(code) ||
    /ssl routines|wrong version number|tls handshake/i.test(text)
  ) {
    return `не удалось установить ${tlsMode(server)}. Сверьте порт и режим шифрования с настройками сервера.`;
  }
  if (code === 'ETIMEDOUT' || /timeout/i.test(text)) {
    return 'сервер не ответил вовремя. Проверьте адрес, порт и доступ к рабочей сети.';
  }
  // `ESOCKET` is a general code that can also accompany certificate and TLS errors, so this rule
  // has to come after theirs.
  if (/^(ESOCKET|EHOSTUNREACH|ENETUNREACH|NoConnection|ECONN[A-Z0-9]+)$/.test(code)) {
    return 'не удалось соединиться с сервером. Проверьте порт и доступ к рабочей сети.';
  }
  return 'не удалось завершить проверку подключения. Сверьте параметры с настройками сервера.';
}

/**
 * Lists the error and its nested causes, outermost first. It stops at the first cause that isn't
 * an `Error`, so the result is empty if the thrown value itself isn't one.
 */
function causes(error: unknown): Error[] {
  return error instanceof Error ? [error, ...causes(error.cause)] : [];
}
