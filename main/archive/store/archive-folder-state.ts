import type { FolderVersion } from '../../mail/mail-provider.ts';
import type { CopyMark } from './copy-mark.ts';

export type FailedMessage = {
  uid: number;
  retryAt: number;
  tries?: number;
  /** Gmail's name of a letter that may still arrive. It can only be asked for by that. */
  emailId?: string;
};

/** How far the copy of one folder has come, whoever downloads it. */
export type ArchiveFolderState = CopyMark & {
  uidValidity: string;
  /** The highest UID still to download on the way down; 0 when nothing is left. */
  backfillTo: number;
  /** The copy may answer listings: it holds a message, or the whole folder. */
  ready: boolean;
  /** Messages that didn't arrive whole, with the time in milliseconds from which they may be tried again. */
  failed: FailedMessage[];
};

/** What the IMAP download adds. */
export type ImapFolderState = ArchiveFolderState & {
  /** The highest UID of the range that is stored; what lies above has arrived since. */
  headUid: number;
  /** The lowest UID when the copy was begun; one above the head for a folder that was empty. */
  floorUid: number;
  /** The highest UID that the running audit has yet to check on its way down; 0 when none runs. */
  auditTo: number;
  /** When the next audit is due, in milliseconds. */
  auditAfter: number;
  /** When the flags of the newest messages were last read, in milliseconds. */
  flagsCheckedAt?: number;
  /** From here on the copy knows every change of marks, where the server tells them. */
  followed?: FolderVersion & { headUid: number };
  /** What the newest messages looked like when they were last compared, where the server doesn't count changes. */
  compared?: { first: number; headUid: number; exists: number; marks: string };
  /** The folder when the last whole audit began, and the time of that in milliseconds. */
  audited?: FolderVersion & { at: number };
};

/** The one definition of a folder that is wholly on this computer. */
export function isCompleteFolder({ ready, backfillTo, failed }: ArchiveFolderState): boolean {
  return ready && backfillTo === 0 && failed.length === 0;
}
