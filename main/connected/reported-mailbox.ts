/*
 * Turns a mailbox reported by the sync service into a local account. `isMailConnection` lets
 * through what has an id and an address, `cloudAccount` checks provider and method and merges in
 * the replaced account, and `validateAccount` has the last word on the result.
 */
import type { CloudConnection, MailAccount } from '../../shared/accounts/account.ts';
import type { MailProviderKey } from '../../shared/accounts/presets.ts';
import { isRecord, withoutAbsent } from '../../shared/records.ts';
import { validateAccount } from '../accounts/mail-account.ts';
import { invalidResponse } from './cloud-mail-errors.ts';
import { mailMethodProvider } from './sign-in-family.ts';

/** A mailbox as reported by the sync service. Its values are checked when it becomes an account. */
export type MailConnection = Pick<CloudConnection, 'id' | 'status' | 'revision'> &
  Partial<Pick<CloudConnection, 'methodEpoch' | 'methodSwitch' | 'archiveMailboxId' | 'imapServers'>> & {
    provider: MailProviderKey;
    email: string;
    displayName?: string;
    clientId?: string;
    mailbox?: 'personal' | 'work';
    tenantId?: string;
  };

/**
 * Typed as unknown so that `includes` accepts any reported value.
 */
const BROWSER_PROVIDERS: readonly unknown[] = ['outlook', 'yandex', 'gmail'];

/**
 * Proves only that id and address are strings, although the type promises more. The other members
 * still need the checks in `cloudAccount`.
 */
export function isMailConnection(value: unknown): value is MailConnection {
  return isRecord(value) && typeof value.id === 'string' && typeof value.email === 'string';
}

/** Creates the local account for a reported mailbox. It keeps the name and look of the account that it replaces. */
export function cloudAccount(
  connection: MailConnection,
  ownerId: string,
  previous?: MailAccount,
  typedName?: string,
): MailAccount {
  if (!isMailConnection(connection)) throw invalidResponse();
  const { provider, email, clientId, mailbox, tenantId } = connection;
  const isManaged = provider === 'custom';
  if (!isManaged && !BROWSER_PROVIDERS.includes(provider)) throw invalidResponse();
  const { id, status, revision, methodEpoch, methodSwitch, archiveMailboxId, imapServers } = connection;
  // A reported method switch must name the same provider as the one worked out from this
  // connection, otherwise the reply contradicts itself.
  if (methodSwitch && methodSwitch.provider !== mailMethodProvider(provider, imapServers)) {
    throw invalidResponse();
  }
  // The service's own name is the last choice, and is used for custom mailboxes only.
  const displayName = typedName ?? previous?.displayName ?? (isManaged ? connection.displayName : undefined);
  return validateAccount(
    withoutAbsent({
      id: previous?.id,
      provider,
      email: previous && sameAddress(previous.email, email) ? previous.email : email,
      displayName,
      emoji: previous?.emoji,
      color: previous?.color,
      oauth: isManaged ? undefined : oauthConfig(provider, clientId, mailbox, tenantId),
      cloudConnection: withoutAbsent({
        id,
        ownerId,
        status,
        revision,
        methodEpoch,
        methodSwitch,
        ...(isManaged && { archiveMailboxId, imapServers }),
      }),
    }),
  );
}

export function oauthConfig(
  provider: MailProviderKey,
  clientId: string | undefined,
  mailbox: 'personal' | 'work' = 'personal',
  tenantId?: string,
) {
  // Only Outlook has a tenant. A personal mailbox gets "consumers" whatever `tenantId` says; a
  // work mailbox without one gets "organizations".
  if (provider !== 'outlook') return { clientId };
  if (mailbox === 'personal') return { clientId, mailbox, tenant: 'consumers' };
  return { clientId, mailbox, tenant: tenantId ?? 'organizations' };
}

export const sameAddress = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();
