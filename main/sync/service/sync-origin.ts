import { UserError } from '../../../shared/user-error.ts';
import { buildSettings } from '../../kit/system/build-settings.ts';

/** The origin in builds without a service. The domain `.invalid` never exists. */
export const NO_SERVICE = 'https://sync.velmora-mail.invalid';
const MAX_ORIGIN_LENGTH = 512;
/** The production service, or the one named in the package manifest. */
export const SYNC_ORIGIN = originOfBuild();

function originOfBuild(): string {
  const { syncService } = buildSettings;
  if (syncService === undefined) return NO_SERVICE;
  try {
    return validateSyncOrigin(syncService);
  } catch {
    console.error(
      'build-assets/build.json names no sync service: an https address without a path is needed.',
    );
    return NO_SERVICE;
  }
}

/** Checks an origin, which must be in its canonical form, and returns it without a trailing slash. */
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
