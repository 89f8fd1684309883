import type { MailAccount } from '../../../shared/accounts/account.ts';
import { derivedUuid } from '../../kit/derived-uuid.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import type { StoredDraft } from '../drafts/stored-draft.ts';

/** Never to change: a move that is tried again finds its earlier copy only by the same id. */
const MIGRATION_PURPOSE = 'velmora-mail:shared-draft-migration:v1';

type LocalDraft = Pick<StoredDraft, 'id' | 'continues'>;

/** Whose drafts are kept on the service, and for which mailboxes it keeps them. */
type DraftOwner = { userId: string; providers: readonly string[] };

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
  { userId, providers }: DraftOwner,
): string | undefined {
  const account = accounts.find(({ id }) => id === accountId);
  return account && providers.includes(account.provider) ? ownedConnection(account, userId) : undefined;
}

export function accountOfDrafts(
  profile: ProfileDocument,
  connectionId: string,
  owner: DraftOwner,
): MailAccount | undefined {
  return profile.accounts.find(({ id }) => draftsConnection(profile, id, owner) === connectionId);
}

/** The draft on the service that a draft of this computer is, or becomes once it has moved there. */
export const idOnService = (userId: string, connectionId: string, { id, continues }: LocalDraft): string =>
  continues?.id ?? migratedId(userId, connectionId, id);

/** The id that a draft of this computer has on the service once it has moved there. */
export const migratedId = (userId: string, connectionId: string, draftId: string): string =>
  derivedUuid(JSON.stringify([MIGRATION_PURPOSE, userId, connectionId, draftId]));
