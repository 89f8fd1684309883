import type { MailFolder } from '../../../shared/mail/folder.ts';
import type { CopyMark } from './copy-mark.ts';

/** One folder of an account's stored list. */
export type ArchiveFolderEntry = MailFolder &
  CopyMark & {
    /** What earlier versions stored for `total`. Here and in their `unread`, 0 means that the server told no number. */
    messages?: number;
  };
