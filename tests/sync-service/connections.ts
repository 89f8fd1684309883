import { randomUUID } from 'node:crypto';
import type { CloudConnection, PasswordAccount } from '../../shared/accounts/account.ts';
import { Refusal } from '../stand-ins/forms.ts';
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
type ConnectedMailbox = Pick<MailConnection, 'provider' | 'email'> & Partial<MailConnection>;

export const mailConnections = perUser(() => new Map<string, MailConnection>());
/** How the service itself signs in to its connections, by their ids. */
export const mailLogins = perUser(() => new Map<string, PasswordAccount>());

export function connectionOf(user: User, email: string): MailConnection | undefined {
  const address = email.toLowerCase();
  return [...mailConnections(user).values()].find((connection) => connection.email.toLowerCase() === address);
}

/**
 * The mailbox is connected from now on, under the id that it had before. A client which knows an older way to sign in
 * to it would ask for the wrong things, so each new way begins another epoch.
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

/** Whether the person may now sign in to the mailbox as `provider` says. */
export function mayReplace(before: MailConnection, provider: MailConnection['provider']): boolean {
  const target = provider === 'custom' ? 'app-password' : 'oauth';
  const isOpen = before.provider === provider || before.status === 'disconnected';
  return isOpen || before.methodSwitch?.target === target;
}

/** As when the password was changed elsewhere, or the person has taken the access back. */
export function changeStatus(connection: MailConnection, status: MailConnection['status']): void {
  if (connection.status === status) return;
  connection.status = status;
  connection.revision += 1;
}

/** The connection that a client asks for, when the client knows how it is signed in to now. */
export function knownConnection(user: User, id: string | undefined, methodEpoch = 0): MailConnection {
  const connection = mailConnections(user).get(id ?? '');
  if (!connection) throw new Refusal(404, 'mail_connection_not_found');
  if ((connection.methodEpoch ?? 0) !== methodEpoch) throw new Refusal(409, 'mail_method_epoch_changed');
  return connection;
}

export function requireConnected({ status }: MailConnection): void {
  if (status !== 'connected') throw new Refusal(409, 'mail_reconnect_required');
}
