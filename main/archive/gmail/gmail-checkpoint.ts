import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import { mailboxIdentity } from '../../accounts/mailbox-identity.ts';
import type { GmailArchiveCatalog, GmailArchivePage, GmailChangesPage } from '../../gmail/archive-source.ts';
import { archiveMethodChanged, copyMark } from '../store/copy-mark.ts';

type Basis = {
  version: 1;
  /** The mailbox and the connection that the copy is made through. */
  mailboxId: string;
  ownerId: string;
  connectionId: string;
  methodEpoch?: number;
  /** The `uidValidity` of everything stored. */
  epoch: string;
  /** The folders as they were when the comparison began. */
  labels: GmailArchiveCatalog['labels'];
  /** What has happened since then is still to be brought into the copy. */
  startHistoryId: string;
  /** The next page to ask for: of a folder or, afterwards, of the history. */
  pageToken: string | null;
  /** What happens while the history is read page by page may be on none of them: the next look begins at the first. */
  firstPageHistoryId?: string;
};

/** A comparison of the whole mailbox with its copy. What it has not seen at its end is deleted. */
type Comparison = {
  scanId: string;
  folderIndex: number;
  /** Folders that Gmail no longer has. Their copies go at the end: until then letters may be taken from them. */
  removedFolders: string[];
};

export type PreparingCheckpoint = Basis & Comparison & { phase: 'prepare' };
/** A page is kept until all of it is stored, so that an interrupted step goes on with just the same letters. */
export type FullCheckpoint = Basis & Comparison & { phase: 'full'; page: GmailArchivePage | null };
export type CatchupCheckpoint = Basis & Comparison & { phase: 'catchup'; page: GmailChangesPage | null };
export type PruningCheckpoint = Basis & Comparison & { phase: 'prune' };
export type HistoryCheckpoint = Basis & { phase: 'history'; page: GmailChangesPage | null };

/** How far the copy of a mailbox has come. It is stored after every piece of work, and nothing else is needed to go on. */
export type GmailArchiveCheckpoint =
  PreparingCheckpoint | FullCheckpoint | CatchupCheckpoint | PruningCheckpoint | HistoryCheckpoint;

/** Whether a stored checkpoint is of the account's present mailbox and connection. */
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

/** Begins a comparison. `known` are the paths that copies may be stored under. */
export function newComparison(
  account: MailAccount,
  { epoch, labels, historyId }: GmailArchiveCatalog,
  known: readonly string[],
): PreparingCheckpoint {
  const { id: connectionId = '', ownerId = '' } = account.cloudConnection ?? {};
  const paths = new Set(labels.map(({ path }) => path));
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
    removedFolders: [...new Set(known)].filter((path) => !paths.has(path)),
  };
}

/** Whether the copy was made of another mailbox or of other folders. Gmail may list the same ones in any order. */
export function catalogChanged(checkpoint: GmailArchiveCheckpoint, catalog: GmailArchiveCatalog): boolean {
  const byPath = new Map(catalog.labels.map((folder) => [folder.path, folder]));
  return (
    checkpoint.epoch !== catalog.epoch ||
    checkpoint.labels.length !== catalog.labels.length ||
    checkpoint.labels.some((folder) => !isDeepStrictEqual(folder, byPath.get(folder.path)))
  );
}
