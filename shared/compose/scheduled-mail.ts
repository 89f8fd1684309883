type ScheduledMailStatus = 'pending' | 'sending' | 'sent' | 'attention';

export type ScheduledMailItem = {
  draftId: string;
  accountId: string;
  subject: string;
  sendAt: string;
  status: ScheduledMailStatus;
  note?: string;
  scheduleRevision?: number;
  senderDisplayName?: string;
  /** The mail server has refused the sign-in. The letter is sent as soon as one succeeds. */
  refusedSignIn?: true;
  /** The letter was sent, but the mail server has refused some of its recipients. */
  hasRefusedRecipients?: true;
  /** Set while the letter is being handed over to the sync service, which may already have it. */
  cloudTransfer?: { ownerId: string; connectionId: string; operationId: string };
};

export type ScheduledMailView = Omit<
  ScheduledMailItem,
  'senderDisplayName' | 'refusedSignIn' | 'cloudTransfer' | 'status'
> & {
  /** `rejected` and `cancelled` only come from the sync service. */
  status: ScheduledMailStatus | 'rejected' | 'cancelled';
  hasDraft: boolean;
  transferPending?: true;
  shared?: true;
  operationId?: string;
  revision?: number;
};

/** Identifies a letter of the schedule across lists. */
export const scheduleRowKey = ({ operationId, draftId }: ScheduledMailView) => operationId ?? draftId;

/** Returns whether the user should look at a letter that was not sent on time, or not to everybody. */
export function needsLook(letter: ScheduledMailView): boolean {
  const { status, note, shared, hasDraft, transferPending, hasRefusedRecipients = false } = letter;
  // The service also lists letters that the user can do nothing about: those that were sent, also by hand after a failure,
  // and deleted ones. They have no draft.
  if (shared) return hasDraft && (status === 'attention' || status === 'rejected');
  if (status === 'pending') return !transferPending && Boolean(note);
  return status === 'attention' || hasRefusedRecipients;
}
