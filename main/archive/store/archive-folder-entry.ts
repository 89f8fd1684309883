import type { MailFolder } from '../../../shared/mail/folder.ts';
import type { CopyMark } from './copy-mark.ts';

/** A folder in an account's stored folder list. */
export type ArchiveFolderEntry = MailFolder &
  CopyMark & {
    /**
     * The message count in records of earlier versions, now `total`. There, 0 in this field or in `unread` means that
     * the server gave no number.
     */
    messages?: number;
  };
