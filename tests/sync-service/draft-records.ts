import { Refusal } from '../stand-ins/forms.ts';
import { mailConnections } from './connections.ts';
import { perUser, type User } from './users.ts';

/** The maximum number of files per letter. */
export const MAX_FILES = 20;

type Receipt = { rejectedCount: number; sentCopySaved: boolean };
export type Draft = {
  id: string;
  connectionId: string;
  revision: number;
  state: 'draft' | 'scheduled' | 'sending' | 'sent' | 'uncertain' | 'deleted';
  updatedAt: number;
  ciphertext?: string;
  attachmentIds?: string[];
  /** The id of the delivery that ended in this state. */
  operationId?: string;
  receipt?: Receipt;
};
/** The scheduled sending of a letter. */
export type Job = {
  draftId: string;
  connectionId: string;
  operationId: string;
  revision: number;
  scheduleRevision: number;
  sendAt: string;
  state: 'pending' | 'sending' | 'sent' | 'uncertain' | 'rejected' | 'cancelled';
  receipt?: Receipt;
};
/** An unencrypted letter, as the service receives it for sending. */
export type Message = Record<'to' | 'cc' | 'bcc' | 'subject' | 'text', string> & {
  attachments: { filename: string; contentBase64: string }[];
  displayName?: string;
  inReplyTo?: string;
  references?: string[];
  bodyDocument?: unknown;
  mailSignature?: unknown;
};
export type Letter = { user: User; connectionId: string; message: Message };
export type Outcome =
  { state: 'sent'; receipt: Receipt; result?: object } | { state: 'rejected' | 'uncertain' };

/** Settings that a test may change while the service runs. */
export type DraftSettings = {
  /** The providers whose mailboxes have shared drafts. */
  providers: string[];
  migrationPaused: boolean;
  schedulingEnabled: boolean;
  managedImapScheduling: boolean;
  pageSize: number;
  /** If true, there is no room for further drafts and files. */
  isFull: boolean;
  /** If true, the drafts of disconnected mailboxes are hidden. New ones are always refused. */
  hidesDisconnected: boolean;
  /** Delivers a letter. */
  deliver: (letter: Letter) => Promise<Outcome>;
};

export const sharedDrafts = perUser(() => ({
  drafts: new Map<string, Draft>(),
  /** The encrypted files by draft and file id. They arrive before their draft. */
  files: new Map<string, Map<string, Uint8Array>>(),
  jobs: [] as (Job & { message: Message })[],
}));

/** Returns the drafts that clients may see. Whether those of disconnected mailboxes are included depends on the service. */
export function visibleDrafts(user: User, { hidesDisconnected }: DraftSettings): Draft[] {
  const isVisible = ({ connectionId }: Draft) =>
    !hidesDisconnected || mailConnections(user).get(connectionId)?.status !== 'disconnected';
  return [...sharedDrafts(user).drafts.values()].filter(isVisible);
}

/** Returns the draft if it is in `state` and the client knows its latest revision. */
export function draftIn(state: Draft['state'], user: User, id: string | undefined, revision: number): Draft {
  const draft = sharedDrafts(user).drafts.get(id ?? '');
  if (!draft) throw new Refusal(404, 'draft_not_found');
  if (draft.state !== state || draft.revision !== revision) {
    const codes: Record<string, string> = { sending: 'draft_sending', uncertain: 'draft_delivery_unknown' };
    throw new Refusal(409, codes[draft.state] ?? 'draft_conflict', { draft });
  }
  return draft;
}

/** Refuses clients that don't know the mailbox's new way of signing in, so that they reload it. */
export function checkMethodEpoch(user: User, { connectionId }: Draft, methodEpoch = 0) {
  const connection = mailConnections(user).get(connectionId);
  if ((connection?.methodEpoch ?? 0) !== methodEpoch) throw new Refusal(409, 'mail_method_epoch_changed');
}
