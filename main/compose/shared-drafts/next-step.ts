import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { ScheduledMailItem } from '../../../shared/compose/scheduled-mail.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { serviceNow } from '../../sync/service-clock.ts';
import { scheduleOf } from '../drafts/profile-drafts.ts';
import type { Place, StoredDraft } from '../drafts/stored-draft.ts';
import { isStranded } from '../schedule/cloud-transfer.ts';
import type { DraftSession } from './draft-session.ts';
import { destinationOf, standing } from './letter-place.ts';
import type { SharedDraftRecord } from './shared-draft.ts';
import { accountOfDrafts, draftsConnection } from './shared-mailboxes.ts';

/** What comes next for a letter that is here, as soon as the service can be reached. */
export type Step =
  /** The service was to send it, and has not answered: it is asked what has come of that. */
  | { does: 'ask'; there: Place }
  /** It moves to the service, together with its schedule if it has one. */
  | { does: 'move'; connectionId: string; item: ScheduledMailItem | undefined }
  /** Somebody goes on with what the service has of it, and this text leaves from another mailbox: they are two letters. */
  | { does: 'part'; record: SharedDraftRecord }
  /** It stays here, with all its files: another device may end the letter there. */
  | { does: 'stay' };

export function nextStep(
  profile: ProfileDocument,
  draft: StoredDraft,
  session: DraftSession,
): Step | undefined {
  const { id, there, sending, updatedAt } = draft;
  // Written on since, it is another letter than the one that the service can tell of.
  if (there && sending?.is === 'asked' && sending.savedAt === updatedAt) return { does: 'ask', there };
  const connectionId = destinationFor(profile, draft, session);
  if (connectionId !== undefined) return { does: 'move', connectionId, item: scheduleOf(profile, id) };
  const record = session.drafts.find((one) => one.id === there?.id && one.state === 'draft');
  if (there && record && !sending && standing(there, record) === 'other') return { does: 'part', record };
  return there && { does: 'stay' };
}

/** The connection that a letter can move to now. */
function destinationFor(
  profile: ProfileDocument,
  draft: StoredDraft,
  session: DraftSession,
): string | undefined {
  // Before a letter that may have left is sent again its user is asked, which only its own computer does.
  if (draft.keepLocal || draft.sending || draft.attachments?.some(({ isLost }) => isLost)) return undefined;
  const connectionId = draftsConnection(profile, draft.accountId, session);
  const account = connectionId && accountOfDrafts(profile, connectionId, session);
  if (!connectionId || !account) return undefined;
  const isMigration = destinationOf(draft, session.userId, connectionId).id !== draft.id;
  if (isMigration && session.migrationPaused) return undefined;
  const item = scheduleOf(profile, draft.id);
  if (!item) return connectionId;
  // Only with a key of its own can the service open the letter at its time.
  const isInTime = session.sync.managedDataKey && Date.parse(item.sendAt) > serviceNow();
  const isOpen = item.cloudTransfer ? !isStranded(profile, item) : isInTime;
  return isOpen && item.status === 'pending' && isScheduledThere(account, session) ? connectionId : undefined;
}

/** Whether the service sends letters of the mailbox at their time. */
export const isScheduledThere = (
  { provider }: Pick<MailAccount, 'provider'>,
  { schedulingEnabled, managedImapScheduling }: DraftSession,
): boolean => schedulingEnabled && (provider !== 'custom' || managedImapScheduling);
