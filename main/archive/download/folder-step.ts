import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { ListedVersion, MailAccess } from '../../mail/access/mail-access.ts';
import type { MailArchive } from '../store/mail-archive.ts';
import type { Allowance } from './daily-traffic.ts';

/** What one step of copying a folder needs. */
export type FolderStep = {
  archive: MailArchive;
  mail: Pick<MailAccess, 'withArchiveMailbox'>;
  account: MailAccount;
  path: string;
  /** Aborted when the step has to end. What the server is sending just then is still stored. */
  signal: AbortSignal;
  /** Aborted when the step mustn't even wait for that. Its connection is closed. */
  closing: AbortSignal;
  /** Resolves when no more urgent request needs the mail servers, or when one needs this connection. */
  myTurn: (isAwaited?: () => boolean) => Promise<void>;
  retriesFailures: boolean;
  /** UIDs of messages whose local copies were damaged. */
  wanted: readonly number[];
  /**
   * The copy was changed by something else since the last step, so earlier changes from the server may have to be
   * applied again.
   */
  wasTouched?: boolean;
  /** The folder's version in the latest folder list. */
  listed?: ListedVersion | undefined;
  onChange: () => void;
  /** Set if the provider limits a mailbox's daily downloads. */
  allowance?: Allowance | undefined;
  /** Called if the stored copy belongs to another mailbox. The next folder list decides whether it is kept. */
  onForeignCopy: () => void;
};
