import { Refusal } from '../stand-ins/forms.ts';
import { mailConnections } from './connections.ts';
import { perUser, type User } from './users.ts';

/** Of one letter. */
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
  /** Of the send that ended in this state. */
  operationId?: string;
  receipt?: Receipt;
};
/** A letter that is sent at its time. */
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
/** A letter in the clear, as the service gets it when it is to be sent. */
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

/** What a test may change while the service runs. */
export type DraftSettings = {
  /** Mailboxes of these providers have shared drafts. */
  providers: string[];
  migrationPaused: boolean;
  schedulingEnabled: boolean;
  managedImapScheduling: boolean;
  pageSize: number;
  /** The drafts of a mailbox that was disconnected are told no more, and none is taken. */
  hidesDisconnected: boolean;
  /** How a letter leaves the service. */
  deliver: (letter: Letter) => Promise<Outcome>;
};

export const sharedDrafts = perUser(() => ({
  drafts: new Map<string, Draft>(),
  /** Sealed files by draft and file, which arrive before their draft does. */
  files: new Map<string, Map<string, Uint8Array>>(),
  jobs: [] as (Job & { message: Message })[],
}));

/** What the client may know of: nobody has promised it the drafts of a disconnected mailbox. */
export function toldDrafts(user: User, { hidesDisconnected }: DraftSettings): Draft[] {
  const isTold = ({ connectionId }: Draft) =>
    !hidesDisconnected || mailConnections(user).get(connectionId)?.status !== 'disconnected';
  return [...sharedDrafts(user).drafts.values()].filter(isTold);
}

/** The draft, when it is in `state` and the client knows its last revision. */
export function draftIn(state: Draft['state'], user: User, id: string | undefined, revision: number): Draft {
  const draft = sharedDrafts(user).drafts.get(id ?? '');
  if (!draft) throw new Refusal(404, 'draft_not_found');
  if (draft.state !== state || draft.revision !== revision) {
    const codes: Record<string, string> = { sending: 'draft_sending', uncertain: 'draft_delivery_unknown' };
    throw new Refusal(409, codes[draft.state] ?? 'draft_conflict', { draft });
  }
  return draft;
}

/** A client that doesn't know of the mailbox's newer way to sign in must look again. */
export function checkMethodEpoch(user: User, { connectionId }: Draft, methodEpoch = 0) {
  const connection = mailConnections(user).get(connectionId);
  if ((connection?.methodEpoch ?? 0) !== methodEpoch) throw new Refusal(409, 'mail_method_epoch_changed');
}
