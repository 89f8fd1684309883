import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { ScheduledMailItem } from '../../../shared/compose/scheduled-mail.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { serviceNow } from '../../sync/service-clock.ts';
import { draftOf, scheduleOf } from '../drafts/profile-drafts.ts';
import { hasBeenThere, type StoredDraft } from '../drafts/stored-draft.ts';
import type { DraftSession } from './draft-session.ts';
import { destinationOf } from './letter-place.ts';
import { draftsConnection } from './shared-mailboxes.ts';

/** A confirmation that has not come by then, with a try every half minute, will not come. */
const TRANSFER_GRACE_MS = 5 * 60_000;

/** A draft of this computer that is to move to the service, together with its schedule if it has one. */
type Travel = { draft: StoredDraft; connectionId: string; item: ScheduledMailItem | undefined };

export function travelOf(
  profile: ProfileDocument,
  draftId: string,
  session: DraftSession,
): Travel | undefined {
  const draft = draftOf(profile, draftId);
  // Whoever sends a draft again whose sending is in doubt must be asked first, which only its own computer does.
  if (!draft || draft.keepLocal || draft.sending) return undefined;
  const connectionId = draftsConnection(profile, draft.accountId, session);
  if (!connectionId || draft.attachments?.some(({ isLost }) => isLost)) return undefined;
  if (session.migrationPaused && destinationOf(draft, session.userId, connectionId).id !== draft.id) {
    return undefined;
  }
  const item = scheduleOf(profile, draftId);
  return !item || canMoveSchedule(profile, draft, item, session) ? { draft, connectionId, item } : undefined;
}

function canMoveSchedule(
  profile: ProfileDocument,
  { accountId, there }: StoredDraft,
  item: ScheduledMailItem,
  session: DraftSession,
): boolean {
  const account = profile.accounts.find(({ id }) => id === accountId);
  if (!account || !isScheduledThere(account, session) || item.status !== 'pending') return false;
  if (item.cloudTransfer) return !isStranded(profile, item);
  // Without a key of its own the service only schedules what it has already.
  const mayMove = Boolean(session.sync.managedDataKey) || hasBeenThere(there);
  return mayMove && Date.parse(item.sendAt) > serviceNow();
}

/** Whether the service sends letters of the mailbox at their time. */
export const isScheduledThere = (
  { provider }: Pick<MailAccount, 'provider'>,
  { schedulingEnabled, managedImapScheduling }: DraftSession,
): boolean => schedulingEnabled && (provider !== 'custom' || managedImapScheduling);

/**
 * Neither side would ever send this letter: the mailbox it was to move to is no longer there, or its time has passed
 * without a confirmation. Only the user can find out whether the service has sent it.
 */
export function isStranded({ accounts }: ProfileDocument, item: ScheduledMailItem): boolean {
  const { cloudTransfer, accountId, sendAt } = item;
  if (!cloudTransfer) return false;
  const connection = accounts.find(({ id }) => id === accountId)?.cloudConnection;
  const isSameMailbox =
    connection?.id === cloudTransfer.connectionId && connection.ownerId === cloudTransfer.ownerId;
  return !isSameMailbox || Date.parse(sendAt) + TRANSFER_GRACE_MS < serviceNow();
}

/** Gives a letter back that can't be moved to the service for certain. */
export function stopTransfer(item: ScheduledMailItem): void {
  delete item.cloudTransfer;
  item.status = 'attention';
  item.note =
    'Перенос отправки требует проверки. Проверьте очередь Sync и папку «Отправленные» перед повтором.';
}
