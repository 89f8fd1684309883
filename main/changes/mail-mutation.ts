import type { MailAccount } from '../../shared/accounts/account.ts';
import type { FlagChanges } from '../../shared/mail/flag-changes.ts';
import type { MailFolder } from '../../shared/mail/folder.ts';
import type { MessagePlace, MutationSummary } from '../../shared/mail/message.ts';
import type { MailboxBinding } from '../accounts/mailbox-identity.ts';
import type { BatchInput, BatchResult, Copying } from '../mail/access/mail-access.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    /** Queued changes, oldest first. */
    mailMutations?: MailMutationJob[];
    mailMutationFailure?: MailMutationFailure;
    /** The last provisional UID that was assigned. */
    mailMutationUid?: number;
    mailFolderCatalogs?: Record<string, MailFolderCatalog>;
  }
}

type FlagInput = MessagePlace & FlagChanges;
export type FolderInputs = {
  createMailFolder: { parentPath?: string; name: string };
  renameMailFolder: { path: string; name: string };
  moveMailFolder: { path: string; parentPath?: string };
  deleteMailFolder: { path: string };
};
export type FolderOperation = keyof FolderInputs;
export type MessageInputs = { batchMessages: BatchInput; updateFlags: FlagInput };
export type MessageOperation = keyof MessageInputs;
type Inputs = MessageInputs & FolderInputs;
/** An operation with its input. */
export type QueuedChange = {
  [Operation in keyof Inputs]: { operation: Operation; input: Inputs[Operation] };
}[keyof Inputs];

/** The copy of a message's summary in a job. Fields that would be empty or false are left out. */
export type QueuedSummary = Pick<MutationSummary, 'date'> & Partial<Omit<MutationSummary, 'date'>>;

export type QueuedMessage = {
  /** The place when the job was queued. The uidValidity "0" marks the target of an earlier queued move. */
  source: MessagePlace;
  /** For moves only: the place under which the message is shown from now on. */
  target?: MessagePlace;
  summary?: QueuedSummary;
  /** Gmail only: which of the inbox and the target folder also contained the letter before the move. */
  alsoIn?: string[];
  /** Gmail only: set if this move undoes an earlier one. The other folders that contained the letter before that. */
  backTo?: string[];
  /** The letter's other labels before the move, if the mail server reported them. */
  labels?: string[];
  /** Kept when the summary was dropped for lack of space: the read state and Gmail's own id. */
  read?: boolean;
  emailId?: string;
  /** The message's place after the server's answer: the new one, or the old one if the move was refused. */
  real?: MessagePlace;
};

/** A planned folder change, based on the folders that the user saw. */
export type FolderChangePlan = {
  /** Missing for a new folder. */
  previousPath?: string;
  /** Missing for a deletion. */
  path?: string;
  entry?: MailFolder;
  delimiter: string;
  /** Pairs of old and new paths, the changed folder first. The new path is null for a deletion. */
  renamedPaths: [previousPath: string, path: string | null][];
  /** The planned path, if the server confirmed another one. */
  provisionalPath?: string;
};

type JobState = {
  /** Also sent to the sync service, which uses it to recognise a repeated job. */
  id: string;
  attempts?: number;
  /** Unix time in milliseconds, like `appliedAt`. */
  retryAt?: number;
  /** The pause before `retryAt`, in milliseconds. */
  retryPause?: number;
  /** The pause isn't shortened when the server answers, for example because it asked for the pause. */
  mustWait?: boolean;
  /** The sum of the pauses after attempts that the server could have carried out, in milliseconds. */
  heldUpFor?: number;
  /** When the server carried out the change. */
  appliedAt?: number;
  /** The change wasn't requested by the user, so a refusal isn't reported. */
  unasked?: boolean;
  /** What an unfinished move may have copied without removing the originals. */
  copying?: Copying;
  /** Never stored: sets `copying` in the stored job. */
  noteCopying?: (from: Copying) => Promise<void>;
  /** Never stored: the server may already have carried out the change. */
  mayBeDone?: boolean;
  /** Never stored: the former labels of letters that move back. */
  formerLabels?: ReadonlyMap<number, readonly string[]>;
};
export type MessageJob = JobState &
  MailboxBinding &
  {
    [Operation in MessageOperation]: {
      operation: Operation;
      input: MessageInputs[Operation];
      /** Missing for moves. */
      changes?: FlagChanges;
      messages: QueuedMessage[];
      folderChange?: undefined;
    };
  }[MessageOperation];
export type FolderJob = JobState &
  MailboxBinding &
  {
    [Operation in FolderOperation]: {
      operation: Operation;
      input: FolderInputs[Operation];
      folderChange: FolderChangePlan;
      changes?: undefined;
      messages?: undefined;
    };
  }[FolderOperation];
/** A queued change. It is kept until the server has carried it out or no account has its binding. */
export type MailMutationJob = MessageJob | FolderJob;

type MailMutationFailure = { accountId: string; count: number; error: string };
/** An account's last confirmed folders, without queued changes. Only valid while `key` matches the account's mailbox. */
type MailFolderCatalog = { key: string; folders: MailFolder[] };

/** The result of any operation. */
export type MutationResult = Partial<BatchResult> & {
  ok?: true;
  /** By `Date.now()`. Folder counts requested later include the change. */
  carriedOutAt?: number;
  path?: string;
  renamedPaths?: [previousPath: string, path: string][];
};

/**
 * Carries out one job, whose input has the messages' current places; see `change-execution.ts`. An error with a final
 * code ends the job. After any other it is retried, after `retryAfterMs` if the error has it.
 */
export type ExecuteMutation = (
  account: MailAccount,
  job: MailMutationJob,
  signal: AbortSignal,
) => Promise<MutationResult | void>;

export type MessageJobOptions = {
  /** The shown summaries of the messages, by UID. */
  summaries?: ReadonlyMap<number, MutationSummary>;
  target?: string;
  /** See `QueuedMessage`, by UID. */
  alsoIn?: ReadonlyMap<number, string[]>;
  changes?: FlagChanges;
  unasked?: boolean;
  /** Called once with the server's result, unless the program ends before. */
  onEnd?: (end: JobEnd) => void;
};
/** `error` is a message for the user. Without it all messages were changed, or only those in `applied`. */
export type JobEnd = { error?: string; applied?: number[] | undefined };
