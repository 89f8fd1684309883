import type { MailFolder } from '../../../shared/mail/folder.ts';
import type { CopyMark } from './copy-mark.ts';

export type ArchiveFolderEntry = MailFolder &
  CopyMark & {
    /** `total` in earlier versions, where 0 here or in `unread` means that the server gave no number. */
    messages?: number;
  };
