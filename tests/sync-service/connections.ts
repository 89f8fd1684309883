import { randomUUID } from 'node:crypto';
import type { CloudConnection } from '../../shared/accounts/account.ts';
import { perUser, type User } from './users.ts';

/** A mailbox that is connected through the service, as the service tells of it. */
export type MailConnection = Omit<CloudConnection, 'ownerId'> & {
  provider: 'outlook' | 'yandex' | 'gmail' | 'custom';
  email: string;
  clientId?: string;
  mailbox?: 'personal' | 'work';
  tenantId?: string;
  displayName?: string;
};

export const mailConnections = perUser(() => new Map<string, MailConnection>());

/** What the service holds after the person has connected this mailbox. */
export function connectMailbox(
  user: User,
  mailbox: Pick<MailConnection, 'provider' | 'email'> & Partial<MailConnection>,
): MailConnection {
  const connection: MailConnection = { id: randomUUID(), status: 'connected', revision: 1, ...mailbox };
  mailConnections(user).set(connection.id, connection);
  return connection;
}
