import type { ScheduledMailItem } from '../../../shared/compose/scheduled-mail.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { serviceNow } from '../../sync/service-clock.ts';
import { scheduleOf } from '../drafts/profile-drafts.ts';
import type { StoredDraft } from '../drafts/stored-draft.ts';
import { isStranded } from '../schedule/cloud-transfer.ts';
import type { DraftSession } from './draft-session.ts';
import { connectionFor, isChangedThere } from './letter-place.ts';
import type { SharedDraftRecord } from './shared-draft.ts';
import { isScheduledThere } from './shared-mailboxes.ts';

/** The next step of a letter on this computer, once the service can be reached. */
export type Step =
  /** The service was to send it, and its answer is missing: ask for the result. */
  | { does: 'ask' }
  /** It moves to the service, together with its schedule if it has one. */
  | { does: 'move'; connectionId: string; item: ScheduledMailItem | undefined }
  /** It is sent from another mailbox now, and another device has changed the text there: they are two letters. */
  | { does: 'separate'; record: SharedDraftRecord }
  /** It stays here, with all its files: another device may delete the letter on the service. */
  | { does: 'stay' };

export function nextStep(
  profile: ProfileDocument,
  draft: StoredDraft,
  session: DraftSession,
): Step | undefined {
  const { there, sending } = draft;
  if (there && sending?.is === 'asked') return { does: 'ask' };
  const move = moveOf(profile, draft, session);
  if (move || !there) return move;
  const record = session.drafts.get(there.id);
  const isOther = record?.state === 'draft' && !sending && isChangedThere(there, record);
  return isOther ? { does: 'separate', record } : { does: 'stay' };
}

/** Undefined when the letter can't move to the service now. */
function moveOf(profile: ProfileDocument, draft: StoredDraft, session: DraftSession): Step | undefined {
  // The user must be asked before a letter that may have been sent is sent again. Only this computer does that.
  if (draft.sending || draft.attachments?.some(({ isLost }) => isLost)) return undefined;
  const connectionId = connectionFor(profile, draft, session);
  // Only the first list tells for which mailboxes the service keeps drafts.
  if (connectionId === undefined || session.enabled === undefined) return undefined;
  const item = scheduleOf(profile, draft.id);
  const move: Step = { does: 'move', connectionId, item };
  if (!item) return move;
  // The service can open the letter at its time only if it keeps the data key.
  const isInTime = session.sync.managedDataKey && Date.parse(item.sendAt) > serviceNow();
  const isOpen = item.cloudTransfer ? !isStranded(profile, item) : isInTime;
  const mayMove = isOpen && item.status === 'pending' && isScheduledThere(profile, connectionId, session);
  return mayMove ? move : undefined;
}
