import { isRecord } from '../../shared/records.ts';
import { UserError } from '../../shared/user-error.ts';

/** The accounts and settings as the service keeps them, sealed. */
export type ServerCopy = { revision: number; payload: unknown };

export function checkRemote(reply: unknown): ServerCopy {
  const { revision, payload = null } = isRecord(reply) ? reply : {};
  if (!Number.isSafeInteger(revision) || Number(revision) < 0) {
    throw new UserError('Сервер вернул неверную версию хранилища.');
  }
  return { revision: Number(revision), payload };
}
