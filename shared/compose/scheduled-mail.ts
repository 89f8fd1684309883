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
  /** Stands for the sign-in that the mail server has refused. With another one the letter goes on. */
  refusedSignIn?: string;
  /** Set while the send moves to the sync service, which may already hold it. */
  cloudTransfer?: { ownerId: string; connectionId: string; operationId: string };
};

export type ScheduledMailView = Omit<
  ScheduledMailItem,
  'senderDisplayName' | 'refusedSignIn' | 'cloudTransfer' | 'status'
> & {
  /** The last two only come from the sync service. */
  status: ScheduledMailStatus | 'rejected' | 'cancelled';
  hasDraft: boolean;
  transferPending?: true;
  shared?: true;
  operationId?: string;
  revision?: number;
};

/** Identifies a letter of the schedule across lists. */
export const scheduleRowKey = ({ operationId, draftId }: ScheduledMailView) => operationId ?? draftId;

/** It has not left when it should have, and only the user can help, or wants to know. */
export function needsLook({ status, note, shared, hasDraft, transferPending }: ScheduledMailView): boolean {
  // The service goes on listing what the user has since sent again or thrown away.
  if (shared) return hasDraft && (status === 'attention' || status === 'rejected');
  return status === 'attention' || (status === 'pending' && !transferPending && Boolean(note));
}
