import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import type { IncomingMessage, Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import { tokenValue } from '../sign-in-servers.ts';
import { sendResultPage } from './result-page.ts';

/** How a provider is asked for an authorization code through the system browser. */
export type BrowserCodeSettings = {
  /** The provider as the user knows it. */
  name: string;
  authorizeUrl: string;
  /** The port of the redirect address; 0 for any free one. */
  port: number;
  /** The path of the redirect address; "/" for none. */
  path: string;
  /** How the redirect address names this computer. The listener itself is always on 127.0.0.1. */
  hostname?: 'localhost';
  responseMode?: 'query';
  authorizeParams: Record<string, string>;
  /** What the user reads when the provider refused for another reason than the user's own "no". */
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
  /** Makes the failure of a sign-in that the user did not want to finish. */
  cancelled: () => Error;
  successMessage: string;
};
/** The caller exchanges the code for tokens and has to repeat the other two there. */
type AuthorizationCode = { code: string; redirectUri: string; verifier: string };

type Attempt = BrowserCodeRequest & {
  /** The listener as the redirect address names it. */
  origin: string;
  state: string;
  /** A redirect with the right state was taken; there is no second one. */
  received: boolean;
};
/** What a request to the listener is answered, and what it means for the sign-in, if anything. */
type Answer = { status: number; text: string; code?: string; failure?: Error };

/** Enough for a browser on the same computer; nothing else may keep the listener busy. */
const REQUEST_TIMEOUT_MS = 10_000;
const MAX_HEADER_BYTES = 8192;
const MAX_CONNECTIONS = 12;

/**
 * Lets the user sign in with the system browser and waits for the one redirect that brings the code (authorization
 * code flow with PKCE). The listener lives exactly as long as this attempt.
 */
export async function browserCode(request: BrowserCodeRequest): Promise<AuthorizationCode> {
  const { settings, signal, timeoutMs, cancelled, openExternal } = request;
  const { name } = settings;
  const verifier = randomText();
  const state = randomText();
  const { promise: code, resolve, reject } = Promise.withResolvers<string>();
  // The attempt may fail before anybody waits for its code.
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
    // Some systems report a browser only when it is closed again, so nobody waits for the opening itself.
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
  // Loaded only here, like every part of Node that the start of the program does without.
  const { createServer } = await import('node:http');
  const server = createServer({
    headersTimeout: REQUEST_TIMEOUT_MS,
    requestTimeout: REQUEST_TIMEOUT_MS,
    connectionsCheckingInterval: 1000,
    maxHeaderSize: MAX_HEADER_BYTES,
    // A request without it gets the same page as every other stray request.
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
