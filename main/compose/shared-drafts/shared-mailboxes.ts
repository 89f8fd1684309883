import type { MailAccount } from '../../../shared/accounts/account.ts';
import { derivedUuid } from '../../kit/derived-uuid.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';

/** Never to change: a move that is tried again finds its earlier copy only by the same id. */
const MIGRATION_PURPOSE = 'velmora-mail:shared-draft-migration:v1';

/** The mailboxes of one person whose drafts the service keeps. */
export type SharedMailboxes = {
  readonly userId: string;
  enabled?: boolean | undefined;
  providers: readonly string[];
  schedulingEnabled: boolean;
  managedImapScheduling: boolean;
  /** Connections that are about to end: no letters are moved to them. */
  readonly ending: Set<string>;
};

/** The connection of a mailbox that the signed-in person has connected for all devices. */
export function ownedConnection(
  { cloudConnection }: MailAccount,
  userId: string | undefined,
): string | undefined {
  const isOwned = cloudConnection?.ownerId === userId && cloudConnection?.status !== 'disconnected';
  return isOwned ? cloudConnection?.id : undefined;
}

/**
 * Returns the connection under which the service keeps the drafts of an account. Before the first list it isn't known
 * which providers it keeps drafts for, so the connection of any mailbox is returned.
 */
export function draftsConnection(
  { accounts }: ProfileDocument,
  accountId: string,
  { userId, enabled, providers, ending }: SharedMailboxes,
): string | undefined {
  const account = accounts.find(({ id }) => id === accountId);
  const mayBeKept = account && (enabled === undefined || providers.includes(account.provider));
  const connectionId = mayBeKept && ownedConnection(account, userId);
  return connectionId && !ending.has(connectionId) ? connectionId : undefined;
}

export function accountOfDrafts(
  { accounts }: ProfileDocument,
  connectionId: string,
  { userId, providers }: SharedMailboxes,
): MailAccount | undefined {
  const owned = accounts.find((account) => ownedConnection(account, userId) === connectionId);
  return owned && providers.includes(owned.provider) ? owned : undefined;
}

/** Whether the service sends letters of the mailbox at their time. */
export function isScheduledThere(
  profile: ProfileDocument,
  connectionId: string,
  session: SharedMailboxes,
): boolean {
  const account = accountOfDrafts(profile, connectionId, session);
  if (!account || !session.schedulingEnabled) return false;
  return account.provider !== 'custom' || session.managedImapScheduling;
}

/** The id that a draft of this computer has on the service once it has moved there. */
export const migratedId = (userId: string, connectionId: string, draftId: string): string =>
  derivedUuid(JSON.stringify([MIGRATION_PURPOSE, userId, connectionId, draftId]));
