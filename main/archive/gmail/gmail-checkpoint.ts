import { randomUUID } from 'node:crypto';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import { mailboxIdentity } from '../../accounts/mailbox-identity.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import { archiveMethodChanged, copyMark } from '../store/copy-mark.ts';
import type { GmailArchiveCatalog, GmailArchivePage, GmailChangesPage } from './archive-source.ts';

type Basis = {
  version: 1;
  /** The mailbox and the connection used for the copy. */
  mailboxId: string;
  ownerId: string;
  connectionId: string;
  methodEpoch?: number;
  /** The `uidValidity` of all stored letters. */
  epoch: string;
  /** The folders at the start of the comparison. */
  labels: GmailArchiveCatalog['labels'];
  /** Changes after this point of Gmail's history have yet to be applied. */
  startHistoryId: string;
  /** The next page to request, first of a folder's letters, later of the history. */
  pageToken: string | null;
  /** The history id of the first page. The next update starts here, as the pages may miss changes made since. */
  firstPageHistoryId?: string;
};

/** The state of a complete comparison between the mailbox and its copy. Letters not seen by its end are deleted. */
type Comparison = {
  scanId: string;
  folderIndex: number;
};

export type PreparingCheckpoint = Basis & Comparison & { phase: 'prepare' };
/** The page is kept until all of it is stored, so that an interrupted step continues with the same letters. */
export type FullCheckpoint = Basis & Comparison & { phase: 'full'; page: GmailArchivePage | null };
export type CatchupCheckpoint = Basis & Comparison & { phase: 'catchup'; page: GmailChangesPage | null };
export type PruningCheckpoint = Basis & Comparison & { phase: 'prune' };
export type HistoryCheckpoint = Basis & { phase: 'history'; page: GmailChangesPage | null };

/** The progress of a mailbox's copy. It is saved after every step and holds all that is needed to continue. */
export type GmailArchiveCheckpoint =
  PreparingCheckpoint | FullCheckpoint | CatchupCheckpoint | PruningCheckpoint | HistoryCheckpoint;

/** Returns true if a stored checkpoint belongs to the account's current mailbox and connection. */
export function isCurrentCheckpoint(
  account: MailAccount,
  stored: GmailArchiveCheckpoint | null,
): stored is GmailArchiveCheckpoint {
  return (
    stored?.version === 1 &&
    !archiveMethodChanged(account, stored) &&
    stored.mailboxId === mailboxIdentity(account) &&
    stored.connectionId === account.cloudConnection?.id &&
    stored.ownerId === account.cloudConnection.ownerId
  );
}

/** Starts a comparison. */
export function newComparison(
  account: MailAccount,
  { epoch, labels, historyId }: GmailArchiveCatalog,
): PreparingCheckpoint {
  const { id: connectionId = '', ownerId = '' } = account.cloudConnection ?? {};
  return {
    version: 1,
    ...copyMark(account),
    ownerId,
    connectionId,
    epoch,
    labels,
    startHistoryId: historyId,
    pageToken: null,
    phase: 'prepare',
    scanId: randomUUID(),
    folderIndex: 0,
  };
}

/** Returns true if the copy was made of another mailbox or other folders. The order of Gmail's list doesn't matter. */
export function catalogChanged(checkpoint: GmailArchiveCheckpoint, catalog: GmailArchiveCatalog): boolean {
  const byPath = new Map(catalog.labels.map((folder) => [folder.path, folder]));
  return (
    checkpoint.epoch !== catalog.epoch ||
    checkpoint.labels.length !== catalog.labels.length ||
    checkpoint.labels.some((folder) => !sameJson(folder, byPath.get(folder.path)))
  );
}
