import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import type { IncomingMessage, Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import { tokenValue } from '../sign-in-servers.ts';
import { sendResultPage } from './result-page.ts';

/** Settings for requesting an authorization code through the system browser. */
export type BrowserCodeSettings = {
  name: string;
  authorizeUrl: string;
  /** The port of the redirect address; 0 for any free one. */
  port: number;
  /** The path of the redirect address, or "/". */
  path: string;
  /** The host in the redirect address. The server itself always listens on 127.0.0.1. */
  hostname?: 'localhost';
  responseMode?: 'query';
  authorizeParams: Record<string, string>;
  /** The message if the provider refuses, unless the user declined. */
  rejected?: string;
  noCode?: string;
};

type BrowserCodeRequest = {
  settings: BrowserCodeSettings;
  config: { clientId: string };
  email?: string | undefined;
  scope: string;
  openExternal: (address: string) => Promise<void>;
  signal: AbortSignal;
  timeoutMs: number;
  /** Creates the error for a sign-in that the user has cancelled. */
  cancelled: () => Error;
  successMessage: string;
};
/** The caller exchanges the code for tokens, and must send the other two values again with it. */
type AuthorizationCode = { code: string; redirectUri: string; verifier: string };

type Attempt = BrowserCodeRequest & {
  /** The origin of the redirect address. */
  origin: string;
  state: string;
  /** Set once a redirect with the right state has arrived. Later ones are ignored. */
  received: boolean;
};
/** The reply to a request, and its result for the sign-in, if any. */
type Answer = { status: number; text: string; code?: string; failure?: Error };

/** Enough for a browser on the same computer. Limits how long other clients can occupy the server. */
const REQUEST_TIMEOUT_MS = 10_000;
const MAX_HEADER_BYTES = 8192;
const MAX_CONNECTIONS = 12;

/**
 * Opens the system browser for the sign-in and waits for the redirect with the code (authorization code flow with
 * PKCE). The local server runs only during this attempt.
 */
export async function browserCode(request: BrowserCodeRequest): Promise<AuthorizationCode> {
  const { settings, signal, timeoutMs, cancelled, openExternal } = request;
  const { name } = settings;
  const verifier = randomText();
  const state = randomText();
  const { promise: code, resolve, reject } = Promise.withResolvers<string>();
  // The attempt may fail before `code` is awaited. Without this, the rejection would be unhandled.
  code.catch(() => {});
  signal.throwIfAborted();
  const server = await openListener(settings);
  const cancel = () => reject(cancelled());
  const timer = setTimeout(() => {
    reject(new UserError(`Время входа через ${name} истекло. Повторите подключение.`));
  }, timeoutMs).unref();
  try {
    signal.throwIfAborted();
    signal.addEventListener('abort', cancel, { once: true });
    server.on('error', () => reject(new UserError('Не удалось получить код входа. Повторите подключение.')));

    const { port } = server.address() as AddressInfo;
    const origin = `http://${settings.hostname ?? '127.0.0.1'}:${port}`;
    const redirectUri = settings.path === '/' ? origin : `${origin}${settings.path}`;
    const attempt: Attempt = { ...request, origin, state, received: false };
    server.on('request', (message, response) => {
      const answer = answerRequest(message, attempt);
      sendResultPage(response, answer.status, answer.text);
      if (answer.failure) reject(answer.failure);
      if (answer.code) resolve(answer.code);
    });

    const address = authorizationAddress(request, redirectUri, state, verifier);
    // Not awaited, because on some systems this promise settles only when the browser is closed.
    openExternal(address).catch((cause: unknown) => {
      reject(new UserError(`Не удалось открыть системный браузер для входа через ${name}.`, { cause }));
    });
    return { code: await code, redirectUri, verifier };
  } finally {
    clearTimeout(timer);
    signal.removeEventListener('abort', cancel);
    server.close();
  }
}

async function openListener({ name, port }: BrowserCodeSettings): Promise<Server> {
  // Loaded on demand to keep the program's start fast.
  const { createServer } = await import('node:http');
  const server = createServer({
    headersTimeout: REQUEST_TIMEOUT_MS,
    requestTimeout: REQUEST_TIMEOUT_MS,
    connectionsCheckingInterval: 1000,
    maxHeaderSize: MAX_HEADER_BYTES,
    // Without a Host header, a request gets the same page as any other unexpected request.
    requireHostHeader: false,
  });
  server.maxConnections = MAX_CONNECTIONS;
  server.setTimeout(REQUEST_TIMEOUT_MS);
  try {
    server.listen(port, '127.0.0.1');
    await once(server, 'listening');
    return server;
  } catch (cause) {
    const message =
      port !== 0 && errorCode(cause) === 'EADDRINUSE'
        ? `Для входа через ${name} освободите локальный порт ${port} и попробуйте снова.`
        : `Не удалось открыть локальный адрес для входа через ${name}.`;
    throw new UserError(message, { cause });
  }
}

function authorizationAddress(
  { settings, config, scope, email }: BrowserCodeRequest,
  redirectUri: string,
  state: string,
  verifier: string,
): string {
  const address = new URL(settings.authorizeUrl);
  address.search = new URLSearchParams({
    client_id: config.clientId,
    response_type: 'code',
    redirect_uri: redirectUri,
    ...(settings.responseMode && { response_mode: settings.responseMode }),
    scope,
    state,
    code_challenge: createHash('sha256').update(verifier).digest('base64url'),
    code_challenge_method: 'S256',
    ...(email && { login_hint: email }),
    ...settings.authorizeParams,
  }).toString();
  return address.href;
}

function answerRequest(message: IncomingMessage, attempt: Attempt): Answer {
  const { origin, settings, state, received } = attempt;
  const target = URL.parse(message.url ?? '', origin);
  if (!target) return { status: 400, text: 'Некорректный адрес входа.' };
  const isRedirect =
    message.method === 'GET' &&
    message.headers.host === new URL(origin).host &&
    target.origin === origin &&
    target.pathname === settings.path;
  if (!isRedirect) return { status: 404, text: 'Страница не найдена.' };
  if (received || onlyValue(target.searchParams, 'state') !== state) {
    return { status: 400, text: 'Запрос входа недействителен. Вернитесь в Velmora Mail.' };
  }
  attempt.received = true;
  return readCode(target.searchParams, attempt);
}

function readCode(params: URLSearchParams, { settings, cancelled, successMessage }: Attempt): Answer {
  const {
    rejected = `${settings.name} отклонил вход. Проверьте настройки OAuth приложения.`,
    noCode = 'Код входа не получен. Повторите подключение.',
  } = settings;
  if (params.has('error')) {
    const failure = params.get('error') === 'access_denied' ? cancelled() : new UserError(rejected);
    return { status: 400, text: 'Вход не завершён. Вернитесь в Velmora Mail.', failure };
  }
  const code = onlyValue(params, 'code');
  if (!tokenValue(code)) {
    const failure = new UserError(noCode);
    return { status: 400, text: 'Код входа не получен. Вернитесь в Velmora Mail.', failure };
  }
  return { status: 200, text: successMessage, code };
}

function onlyValue(params: URLSearchParams, name: string): string | undefined {
  const values = params.getAll(name);
  return values.length === 1 ? values[0] : undefined;
}

function randomText(): string {
  return randomBytes(32).toString('base64url');
}
