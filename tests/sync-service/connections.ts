import { randomUUID } from 'node:crypto';
import type { CloudConnection, PasswordAccount } from '../../shared/accounts/account.ts';
import { Refusal } from '../stand-ins/forms.ts';
import { perUser, type User } from './users.ts';

/** A mailbox connected through the service, as clients see it. */
export type MailConnection = Omit<CloudConnection, 'ownerId'> & {
  provider: 'outlook' | 'yandex' | 'gmail' | 'custom';
  email: string;
  clientId?: string;
  mailbox?: 'personal' | 'work';
  tenantId?: string;
  displayName?: string;
};
type ConnectedMailbox = Pick<MailConnection, 'provider' | 'email'> & Partial<MailConnection>;

export const mailConnections = perUser(() => new Map<string, MailConnection>());
/** The service's own sign-in data for its connections, by id. */
export const mailLogins = perUser(() => new Map<string, PasswordAccount>());

export function connectionOf(user: User, email: string): MailConnection | undefined {
  const address = email.toLowerCase();
  return [...mailConnections(user).values()].find((connection) => connection.email.toLowerCase() === address);
}

/**
 * Connects a mailbox, under its earlier id if it had one. Each new way of signing in begins another epoch, because a
 * client that only knows the old way would send wrong requests.
 */
export function connectMailbox(
  user: User,
  mailbox: ConnectedMailbox,
  login?: PasswordAccount,
): MailConnection {
  const before = connectionOf(user, mailbox.email);
  const isSwitched = before !== undefined && before.provider !== mailbox.provider;
  const epoch = (before?.methodEpoch ?? 0) + (isSwitched ? 1 : 0);
  const connection: MailConnection = {
    id: before?.id ?? randomUUID(),
    status: 'connected',
    revision: (before?.revision ?? 0) + 1,
    ...(epoch > 0 && { methodEpoch: epoch }),
    ...mailbox,
  };
  mailConnections(user).set(connection.id, connection);
  if (login) mailLogins(user).set(connection.id, login);
  return connection;
}

/** Returns whether the person may now sign in to the mailbox through `provider`. */
export function mayReplace(before: MailConnection, provider: MailConnection['provider']): boolean {
  const target = provider === 'custom' ? 'app-password' : 'oauth';
  const isOpen = before.provider === provider || before.status === 'disconnected';
  return isOpen || before.methodSwitch?.target === target;
}

/** Changes the status, as after a new password or revoked access. */
export function changeStatus(connection: MailConnection, status: MailConnection['status']): void {
  if (connection.status === status) return;
  connection.status = status;
  connection.revision += 1;
}

/** Returns the requested connection if the client knows the present way of signing in. */
export function knownConnection(user: User, id: string | undefined, methodEpoch = 0): MailConnection {
  const connection = mailConnections(user).get(id ?? '');
  if (!connection) throw new Refusal(404, 'mail_connection_not_found');
  if ((connection.methodEpoch ?? 0) !== methodEpoch) throw new Refusal(409, 'mail_method_epoch_changed');
  return connection;
}

export function requireConnected({ status }: MailConnection): void {
  if (status !== 'connected') throw new Refusal(409, 'mail_reconnect_required');
}
