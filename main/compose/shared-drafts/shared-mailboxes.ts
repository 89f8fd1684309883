import type { MailAccount } from '../../../shared/accounts/account.ts';
import { derivedUuid } from '../../kit/derived-uuid.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';

/** Never to change: a move that is tried again finds its earlier copy only by the same id. */
const MIGRATION_PURPOSE = 'velmora-mail:shared-draft-migration:v1';

/** Whose drafts are kept on the service, and for which mailboxes it keeps them. */
type DraftOwner = {
  userId: string;
  /** Undecided until the first list: each mailbox may be one of them. */
  enabled: boolean | undefined;
  providers: readonly string[];
  /** Connections that are about to end: nothing travels to them any more. */
  ending: ReadonlySet<string>;
};

/** The connection of a mailbox that the signed-in person has connected for all devices. */
export function ownedConnection(
  { cloudConnection }: MailAccount,
  userId: string | undefined,
): string | undefined {
  const isOwned = cloudConnection?.ownerId === userId && cloudConnection?.status !== 'disconnected';
  return isOwned ? cloudConnection?.id : undefined;
}

/** The connection that the drafts of an account belong to on the service; none when they stay on this computer. */
export function draftsConnection(
  { accounts }: ProfileDocument,
  accountId: string,
  { userId, enabled, providers, ending }: DraftOwner,
): string | undefined {
  const account = accounts.find(({ id }) => id === accountId);
  const mayBeKept = account && (enabled === undefined || providers.includes(account.provider));
  const connectionId = mayBeKept && ownedConnection(account, userId);
  return connectionId && !ending.has(connectionId) ? connectionId : undefined;
}

export function accountOfDrafts(
  { accounts }: ProfileDocument,
  connectionId: string,
  { userId, providers }: DraftOwner,
): MailAccount | undefined {
  const owned = accounts.find((account) => ownedConnection(account, userId) === connectionId);
  return owned && providers.includes(owned.provider) ? owned : undefined;
}

/** The id that a draft of this computer has on the service once it has moved there. */
export const migratedId = (userId: string, connectionId: string, draftId: string): string =>
  derivedUuid(JSON.stringify([MIGRATION_PURPOSE, userId, connectionId, draftId]));
