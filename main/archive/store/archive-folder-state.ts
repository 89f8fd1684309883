import type { FolderVersion } from '../../mail/access/mail-access.ts';
import type { CopyMark } from './copy-mark.ts';

export type FailedMessage = {
  uid: number;
  retryAt: number;
  tries?: number;
  /** Gmail's id of a letter that may still arrive; the letter can only be requested by this id. */
  emailId?: string;
};

/** The download progress of one folder, over IMAP or from Gmail. */
export type ArchiveFolderState = CopyMark & {
  uidValidity: string;
  /** The highest UID that the download of older messages has yet to fetch; 0 when none is left. */
  backfillTo: number;
  /** Listings may use the copy: it holds a message, or the whole folder. */
  ready: boolean;
  /** Messages that didn't arrive whole. Each has the time in milliseconds of its next try. */
  failed: FailedMessage[];
};

/** The folder state with the fields that only the IMAP download needs. */
export type ImapFolderState = ArchiveFolderState & {
  /** The highest UID of the stored range. Messages above it arrived later. */
  headUid: number;
  /** The lowest UID when the copy was begun; for an empty folder, one above `headUid`. */
  floorUid: number;
  /** The highest UID that the running audit still has to check, going down; 0 when no audit runs. */
  auditTo: number;
  /** When the next audit is due, in milliseconds. */
  auditAfter: number;
  /** When the flags of the newest messages were last read, in milliseconds. */
  flagsCheckedAt?: number;
  /** The folder version from which the copy has followed every flag change. Only for servers that report such changes. */
  followed?: FolderVersion & { headUid: number };
  /** The newest messages as last compared. Only for servers that don't number their changes. */
  compared?: { first: number; headUid: number; exists: number; marks: string };
  /** The folder version at the start of the last complete audit, and when that was, in milliseconds. */
  audited?: FolderVersion & { at: number };
};

/** True when the whole folder is stored on this computer. All code that asks for this uses this function. */
export function isCompleteFolder({ ready, backfillTo, failed }: ArchiveFolderState): boolean {
  return ready && backfillTo === 0 && failed.length === 0;
}
