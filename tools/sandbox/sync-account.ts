import { deriveSyncCredentials } from '../../main/sync/session/sync-password.ts';
import { anna } from '../../tests/sample-mail/people.ts';
import type { SyncService } from '../../tests/sync-service/sync-service.ts';
import type { User } from '../../tests/sync-service/users.ts';

/** The user whose computers the sandbox shows. */
export const syncAccount = { email: anna.address, password: 'anna-na-dvuh-kompyuterah' };

/** Creates the account at the service as a registration in the program does. */
export async function addSyncAccount(service: SyncService): Promise<User> {
  const { email, password } = syncAccount;
  const { password: credential } = await deriveSyncCredentials(email, password, service.origin);
  return service.addUser({ email, credential });
}
