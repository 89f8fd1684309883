import { UserError } from '../../shared/user-error.ts';

/** The production service. A build for another service gets its origin from the package manifest. */
export const SYNC_ORIGIN = 'https://sync.velmora-mail.invalid';

const MAX_ORIGIN_LENGTH = 512;

/** The origin without a trailing slash. Only the canonical spelling is accepted. */
export function validateSyncOrigin(value: unknown = SYNC_ORIGIN): string {
  if (typeof value === 'string' && value.length <= MAX_ORIGIN_LENGTH) {
    const origin = value.replace(/\/$/, '');
    if (isHttpsOrigin(origin)) return origin;
  }
  throw new UserError('Укажите HTTPS-адрес сервера синхронизации без пути и параметров.');
}

export function isHttpsOrigin(text: string): boolean {
  const url = URL.parse(text);
  return url !== null && url.protocol === 'https:' && url.origin === text && !url.hostname.endsWith('.');
}
