import { operation } from '../bridge/operation.ts';
import type { MailAddress, MessageRef } from '../mail/message.ts';

export type ArchiveAccountStatus = {
  accountId: string;
  /** Null if the store doesn't know its size. */
  storedBytes: number | null;
  downloaded: number;
  folders: number;
  completedFolders: number;
  error?: string;
};

export type MailArchiveStatus = {
  enabled: boolean;
  running: boolean;
  paused: boolean;
  diskLow: boolean;
  totalBytes: number | null;
  freeBytes: number | null;
  minFreeBytes: number;
  accounts: ArchiveAccountStatus[];
};

/** A message kept for reading without a connection. */
export type OfflineMessage = {
  uid: number;
  uidValidity?: string;
  accountId: string;
  folder: string;
  subject: string;
  from: MailAddress;
  date: string;
  preview: string;
  text: string;
  truncated: boolean;
  cachedAt: string;
};

export const archiveOperations = {
  exportMailBackup: operation<
    { messages: MessageRef[]; passphrase: string },
    { count: number; bytes: number } | null
  >(),
  restoreMailBackup: operation<{ passphrase: string }, { count: number; directory: string } | null>(),
  setOfflineReading: operation<boolean, void>(),
  listOfflineMessages: operation<void, OfflineMessage[]>(),
  clearOfflineMessages: operation<void, void>(),
  getMailArchiveStatus: operation<void, MailArchiveStatus>(),
  setMailArchivePaused: operation<boolean, MailArchiveStatus>(),
  retryMailArchive: operation<void, void>(),
};
