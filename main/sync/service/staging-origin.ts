import { isRecord } from '../../../shared/records.ts';
import { UserError } from '../../../shared/user-error.ts';
import { INSTALLED_APP_ID } from '../../kit/system/app-id.ts';
import { isHttpsOrigin, SYNC_ORIGIN } from './sync-origin.ts';

const STAGING_PRODUCT_NAME = 'Velmora Mail Staging';
export const STAGING_APP_ID = `${INSTALLED_APP_ID}.staging`;

function validateStagingOrigin(value: unknown): string {
  const isTestService =
    typeof value === 'string' &&
    isHttpsOrigin(value) &&
    URL.parse(value)?.hostname !== URL.parse(SYNC_ORIGIN)?.hostname;
  // The refused value isn't repeated, because it may contain a password.
  if (!isTestService) {
    throw new UserError('Укажите HTTPS-адрес тестового сервера без пути и данных для входа.');
  }
  return value;
}

export function getPackagedStagingOrigin(packaged: boolean, stagingSync: unknown): string | undefined {
  if (!packaged || stagingSync === undefined) return undefined;
  return validateStagingOrigin(isRecord(stagingSync) ? stagingSync.origin : undefined);
}

export function stagingProfile(origin: string): { appName: string; folder: string } {
  // Loaded on demand, which saves 5 ms at each start.
  const { hash } = process.getBuiltinModule('node:crypto');
  const folder = hash('sha256', validateStagingOrigin(origin)).slice(0, 24);
  return { appName: STAGING_PRODUCT_NAME, folder };
}
