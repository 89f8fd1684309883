import type { OperationTable } from '../../../shared/bridge/operations.ts';
import { isRecord } from '../../../shared/records.ts';
import type { SyncDevice } from '../../../shared/sync/operations.ts';
import { isIdentifier } from '../../../shared/text.ts';
import { UserError } from '../../../shared/user-error.ts';
import { changeIf } from '../../profile/change-if.ts';
import type { AccountSyncContext } from '../account-sync-context.ts';
import { deviceName } from './device-name.ts';
import { checkSession, isUsableSession, sameSession } from './session-keeper.ts';
import { createUpkeep } from './session-upkeep.ts';

const SESSION_RENEW_WINDOW_MS = 7 * 24 * 60 * 60 * 1000;
const MAX_DEVICES = 100;

export function createDeviceSessions(context: AccountSyncContext) {
  const { current, usableSession, clearSession, request, mutate, origin } = context;

  async function renewDeviceSession(): Promise<void> {
    const session = await current();
    if (!isUsableSession(session, origin)) return;
    const { deviceId, expiresAt } = session;
    const isFresh = Number.isFinite(expiresAt) && Number(expiresAt) > Date.now() + SESSION_RENEW_WINDOW_MS;
    if (!deviceId || !isFresh) await renew(session);
  }

  const renew = createUpkeep(async (session) => {
    const reply = await request(session, '/v1/session/renew', {
      method: 'POST',
      body: { deviceName },
      allowMissing: true,
    });
    if (reply === null) return false;
    const { deviceId, expiresAt } = isRecord(reply) ? reply : {};
    const isRenewed =
      isIdentifier(deviceId) && Number.isSafeInteger(expiresAt) && Number(expiresAt) > Date.now();
    if (!isRenewed) throw new UserError('Сервер вернул неверные данные сессии устройства.');
    await changeIf(mutate, (profile) => {
      if (!profile.sync || !sameSession(profile.sync, session)) return false;
      Object.assign(profile.sync, { deviceId, expiresAt });
      return true;
    });
    return true;
  });

  return {
    renewDeviceSession,
    operations: {
      async listSyncDevices() {
        await renewDeviceSession();
        const session = await usableSession();
        const reply = await request(session, '/v1/devices', { allowMissing: true });
        checkSession(await current(), session);
        if (reply === null) return null;
        const devices = isRecord(reply) ? reply.devices : undefined;
        if (!Array.isArray(devices) || devices.length > MAX_DEVICES || !devices.every(isDevice)) {
          throw new UserError('Сервер вернул неверный список устройств.');
        }
        return {
          devices: devices.map(({ id, name, current: own, expiresAt }) => ({
            id,
            name,
            current: own,
            expiresAt,
          })),
        };
      },
      async revokeSyncDevice({ id }) {
        if (!isIdentifier(id)) throw new UserError('Выберите устройство.');
        const session = await usableSession();
        await request(session, `/v1/devices/${id}`, { method: 'DELETE' });
        if (id === session.deviceId) await clearSession(session);
      },
    } satisfies Partial<OperationTable>,
  };
}

function isDevice(value: unknown): value is SyncDevice {
  return (
    isRecord(value) &&
    isIdentifier(value.id) &&
    typeof value.name === 'string' &&
    Buffer.byteLength(value.name) <= 240 &&
    typeof value.current === 'boolean' &&
    Number.isSafeInteger(value.expiresAt) &&
    // The page shows this date, and larger numbers aren't valid dates.
    !Number.isNaN(new Date(Number(value.expiresAt)).getTime())
  );
}
