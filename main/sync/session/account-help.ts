import type { OperationTable } from '../../../shared/bridge/operations.ts';
import { isRecord } from '../../../shared/records.ts';
import { UserError } from '../../../shared/user-error.ts';
import type { AccountSyncContext } from '../account-sync-context.ts';
import { validateSyncOrigin } from '../service/sync-origin.ts';
import { RECOVERY_UNAVAILABLE } from '../service/sync-transport.ts';

const WEB_REGISTRATION_PATH = '/v1/auth/registration';
const PROBE_MS = 5_000;
const ADDRESS = /^[^\s@\u0000-\u001f\u007f]+@[^\s@\u0000-\u001f\u007f]+\.[^\s@\u0000-\u001f\u007f]+$/;

/** Registration and password reset, for users without an account or password. */
export function createAccountHelp(context: AccountSyncContext, refreshManagedDataKey: () => Promise<void>) {
  const { request, requestOnce, openExternal, current } = context;
  return {
    async openSyncWebRegistration() {
      try {
        const reply = await requestOnce(undefined, WEB_REGISTRATION_PATH, { optional: true }, PROBE_MS);
        const webOrigin = isRecord(reply) ? reply.webOrigin : undefined;
        if (typeof webOrigin !== 'string' || validateSyncOrigin(webOrigin) !== webOrigin) return false;
        // If no browser opens, the program shows its own registration form.
        await openExternal(`${webOrigin}/#signup`);
        return true;
      } catch {
        return false;
      }
    },

    async requestSyncPasswordRecovery({ email }) {
      const address = typeof email === 'string' ? email.trim().toLowerCase() : '';
      if (address.length > 254 || !ADDRESS.test(address)) {
        throw new UserError('Укажите корректный email аккаунта синхронизации.');
      }
      // Resetting the password would destroy a data key that only this computer has.
      if ((await current()).email?.toLowerCase() === address) await refreshManagedDataKey().catch(() => {});
      const options = { method: 'POST', body: { email: address }, allowMissing: true } as const;
      const reply = await request(undefined, '/v1/auth/recovery/request', options);
      if (reply === null) throw new UserError(RECOVERY_UNAVAILABLE);
    },
  } satisfies Partial<OperationTable>;
}
