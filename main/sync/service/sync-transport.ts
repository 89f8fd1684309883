import { errorCode, UserError } from '../../../shared/user-error.ts';
import type { SyncSession } from '../session/sync-session.ts';
import { askService, type Refusal } from './ask-service.ts';
import { MAX_RESPONSE_BYTES } from './read-limited.ts';
import { syncFailure } from './sync-failures.ts';
import { connectionFailure, transportProblem } from './transport-problem.ts';

const REQUEST_TIMEOUT_MS = 20_000;
const RETRY_TIMEOUTS_MS = [8_000, 8_000, 12_000];
const RETRY_DELAYS_MS = [250, 750];
export const DATA_KEY_PATH = '/v1/account/data-key';
const PASSWORD_RECOVERY_PATH = '/v1/auth/recovery/request';
const CREATES_SESSION = /^\/v1\/auth\/(?:login|register)$/;

type SyncRequestOptions = {
  method?: 'GET' | 'POST' | 'PUT' | 'DELETE';
  body?: object;
  /** If true, every failure counts as no answer and never ends the session. */
  optional?: boolean;
  /** If true, the answer is null if the service lacks the feature. */
  allowMissing?: boolean;
};

export type SyncRequest = (
  session: SyncSession | undefined,
  endpoint: string,
  options?: SyncRequestOptions,
) => Promise<unknown>;

type Dependencies = {
  origin: string;
  fetchImpl: typeof fetch;
  /** Called if the service rejects the session. */
  clearSession(session: SyncSession): Promise<void>;
  wait?: (ms: number) => Promise<void>;
};

/** Sends the requests of the account. Only reads and sign-ins are repeated. */
export function createSyncTransport(dependencies: Dependencies) {
  const { origin, fetchImpl, clearSession, wait = pause } = dependencies;

  const request: SyncRequest = async (session, endpoint, options = {}) => {
    const { method = 'GET' } = options;
    const canRepeat = method === 'GET' || (method === 'POST' && CREATES_SESSION.test(endpoint));
    const deadlines = canRepeat ? RETRY_TIMEOUTS_MS : [REQUEST_TIMEOUT_MS];
    for (const [attempt, timeoutMs] of deadlines.entries()) {
      try {
        return await requestOnce(session, endpoint, options, timeoutMs);
      } catch (error) {
        const problem = error instanceof UserError ? undefined : transportProblem(error);
        if (!problem) throw attempt > 0 ? afterLostReply(error) : error;
        if (!problem.canRetry || attempt === deadlines.length - 1) {
          throw connectionFailure(error);
        }
      }
      await wait(RETRY_DELAYS_MS[attempt] ?? 0);
    }
    throw new Error('A request has at least one attempt.');
  };

  async function requestOnce(
    session: SyncSession | undefined,
    endpoint: string,
    { method = 'GET', body, optional = false, allowMissing = false }: SyncRequestOptions,
    timeoutMs: number,
  ): Promise<unknown> {
    if (session && session.serverUrl !== origin) throw syncFailure('SYNC_SESSION_INVALID');
    const reply = await askService({
      fetchImpl,
      address: origin + endpoint,
      token: session?.token,
      method,
      headers: { 'Content-Type': 'application/json' },
      body,
      timeoutMs,
      maxBytes: MAX_RESPONSE_BYTES,
      maxRefusalBytes: MAX_RESPONSE_BYTES,
    });
    if (reply.ok) return reply.value;
    if (reply.status === 0) throw reply.problem;
    if (optional) return undefined;
    if (allowMissing && [404, 405].includes(reply.status)) return null;
    throw await refusal(reply, endpoint, session);
  }

  async function refusal(
    { status, error: code, problem }: Refusal,
    endpoint: string,
    session: SyncSession | undefined,
  ): Promise<Error> {
    if (endpoint === DATA_KEY_PATH && [400, 409, 423, 503].includes(status)) {
      if (problem !== undefined) throw problem;
      const isMismatch = code === 'recovery_data_key_mismatch' || code === 'recovery_data_locked';
      return syncFailure(isMismatch ? 'SYNC_DATA_KEY_MISMATCH' : 'SYNC_DATA_KEY_UNAVAILABLE');
    }
    if (endpoint === '/v1/auth/register' && status === 403 && code === 'registration_disabled') {
      return new UserError(REGISTRATION_DISABLED);
    }
    if (status === 409) {
      if (problem !== undefined) throw problem;
      return conflict(code);
    }
    if (status === 401 && session) {
      await clearSession(session);
      return syncFailure('SYNC_SESSION_INVALID');
    }
    if (endpoint === PASSWORD_RECOVERY_PATH && status === 503) return new UserError(RECOVERY_UNAVAILABLE);
    return new UserError(STATUS_TEXTS[status] ?? `Ошибка сервера синхронизации (${status}).`);
  }

  return { request, requestOnce };
}

export type SyncTransport = ReturnType<typeof createSyncTransport>;

export const RECOVERY_UNAVAILABLE = 'Восстановление пароля по почте сейчас недоступно на этом сервере.';
const REGISTRATION_DISABLED =
  'Сервер ограничил регистрацию из приложения. Нажмите «Создать аккаунт» над полями входа, чтобы проверить регистрацию в браузере.';
const STATUS_TEXTS: Record<number, string> = {
  400: 'Сервер отклонил данные. Проверьте email и пароль (не менее 12 символов).',
  401: 'Сервер отклонил вход. Проверьте email и пароль аккаунта синхронизации.',
  429: 'Слишком много попыток. Подождите несколько минут.',
};

function conflict(code: string): Error {
  if (code === 'legacy_credentials') return syncFailure('SYNC_LEGACY_CREDENTIALS');
  if (code === 'account_exists') return syncFailure('SYNC_ACCOUNT_EXISTS');
  if (code === 'recovery_client_update_required') {
    return new UserError('Обновите Velmora Mail, чтобы войти с восстановленным доступом.');
  }
  return new UserError(
    'На сервере уже есть более новая версия. Получите её и проверьте изменения перед загрузкой.',
    { code: 'SYNC_COPY_CHANGED' },
  );
}

/** An earlier attempt may have created the account if its answer was lost. */
function afterLostReply(error: unknown): unknown {
  if (errorCode(error) !== 'SYNC_ACCOUNT_EXISTS') return error;
  return Object.assign(syncFailure('SYNC_ACCOUNT_EXISTS'), { afterTransportFailure: true });
}

const pause = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms).unref());
