import type { MailAccount } from '../../shared/accounts/account.ts';
import type { FlagChanges } from '../../shared/mail/flag-changes.ts';
import type { MailFolder } from '../../shared/mail/folder.ts';
import type { MessagePlace, MutationSummary } from '../../shared/mail/message.ts';
import type { MailboxBinding } from '../accounts/mailbox-identity.ts';
import type { KnownLetter, KnownLetters } from '../mail/known-letter.ts';
import type { BatchInput, UndoMove } from '../mail/mail-provider.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    /** Queued changes, oldest first. */
    mailMutations?: MailMutationJob[];
    mailMutationFailure?: MailMutationFailure;
    /** The last provisional UID that was handed out. */
    mailMutationUid?: number;
    mailFolderCatalogs?: Record<string, MailFolderCatalog>;
  }
}

export type FlagInput = MessagePlace & FlagChanges;
export type FolderInputs = {
  createMailFolder: { parentPath?: string; name: string };
  renameMailFolder: { path: string; name: string };
  moveMailFolder: { path: string; parentPath?: string };
  deleteMailFolder: { path: string };
};
export type FolderOperation = keyof FolderInputs;
export type MessageInputs = { batchMessages: BatchInput; updateFlags: FlagInput };
export type MessageOperation = keyof MessageInputs;

/** The copy of a listed message that a job keeps. Members that would be empty or false are absent. */
export type QueuedSummary = Pick<MutationSummary, 'date'> & Partial<Omit<MutationSummary, 'date'>>;

export type QueuedMessage = {
  /** Where the message was when the job was queued; uidValidity "0" marks the place of an earlier queued move. */
  source: MessagePlace;
  /** Moves only: where the message is shown from now on. */
  target?: MessagePlace;
  summary?: QueuedSummary;
  /** Gmail only: where else the letter was before the move, of the inbox and the folder that it goes to. */
  alsoIn?: string[];
  /** Gmail only: the move takes another one back, before which the letter was in these folders as well. */
  backTo?: string[];
  /** The other labels that the letter had before the move, where the mail server has told them. */
  labels?: string[];
  /** What is left of a summary that had no room: the read state, and which letter it is. */
  read?: boolean;
  letter?: KnownLetter;
  /** Where the message is since the server answered: its new place, or the old one when the move was refused. */
  real?: MessagePlace;
};

/** One folder change as it was planned against the folders the user saw. */
export type FolderChangePlan = {
  /** Absent for a creation. */
  previousPath?: string;
  /** Absent for a deletion. */
  path?: string;
  entry?: MailFolder;
  delimiter: string;
  /** Old path and new path (null for a deletion), the folder itself first. */
  renamedPaths: [previousPath: string, path: string | null][];
  /** The planned path, once the server confirmed another one. */
  provisionalPath?: string;
};

type JobState = {
  /** Also the mutation id on the sync service, which recognises a repeated job by it. */
  id: string;
  attempts?: number;
  /** Unix time in milliseconds, like `appliedAt`. */
  retryAt?: number;
  /** How long the pause before `retryAt` is, in milliseconds. */
  retryPause?: number;
  /** The server itself has asked for this pause. */
  mustWait?: boolean;
  appliedAt?: number;
  /** Nobody has asked for it, so that nobody is told when the server refuses it. */
  unasked?: boolean;
  /** Never stored: the server may have carried it out already. */
  mayBeDone?: boolean;
  /** Never stored: the letters that the UIDs of the input mean, and the labels that those of them get back that return. */
  letters?: KnownLetters;
  formerLabels?: ReadonlyMap<number, readonly string[]>;
};
export type MessageJob = JobState &
  MailboxBinding &
  {
    [Operation in MessageOperation]: {
      operation: Operation;
      input: MessageInputs[Operation];
      /** Absent for moves. */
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
/** One queued change of a mailbox, kept in the profile until its server has it. It is dropped once no account has its binding. */
export type MailMutationJob = MessageJob | FolderJob;

export type MailMutationFailure = { accountId: string; count: number; error: string };
/** An account's folders as last confirmed, without queued changes. Counts only while `key` is its binding. */
export type MailFolderCatalog = { key: string; folders: MailFolder[] };

/** What the queue reads of an operation's answer. */
export type MutationResult = {
  ok?: true;
  applied?: number[];
  moved?: boolean;
  destination?: string;
  undo?: UndoMove[];
  path?: string;
  renamedPaths?: [previousPath: string, path: string][];
};

/**
 * Carries out one job, as `change-execution.ts` does; its input already names the messages where they are now. A failure whose code is final ends
 * the job, any other is tried again, after `retryAfterMs` when the failure carries it.
 */
export type ExecuteMutation = (
  account: MailAccount,
  job: MailMutationJob,
  signal: AbortSignal,
) => Promise<MutationResult | void>;

export type MessageJobOptions = {
  /** The messages as they are shown now, by UID. */
  summaries?: ReadonlyMap<number, MutationSummary>;
  /** The folder that a move goes to. */
  target?: string;
  /** See `QueuedMessage`, by UID. */
  alsoIn?: ReadonlyMap<number, string[]>;
  changes?: FlagChanges;
  unasked?: boolean;
  /** So many milliseconds pass before the server is asked. Listings show the change at once. */
  pause?: number;
  /** Told once how the change ended on the server, if the program lasts until then. */
  onEnd?: (end: JobEnd) => void;
};
/** `error` is for the user; without it the server has done the change, of all messages or only of the `applied` ones. */
export type JobEnd = { error?: string; applied?: number[] | undefined };
