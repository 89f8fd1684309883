import { joinTables } from '../../kit/join-tables.ts';
import type { MailAccess } from '../../mail/access/mail-access.ts';
import { createArchiveChanges } from './archive-changes.ts';
import { createArchiveListing } from './archive-listing.ts';
import { createArchiveReading } from './archive-reading.ts';
import type { LocalMail } from './archive-trust.ts';
import { createFolderListing } from './folder-listing.ts';
import { FolderRevisions } from './folder-revisions.ts';

type Dependencies = LocalMail & {
  remoteMail: MailAccess;
  /** Returns true if the download is paused. The stored folder list is then outdated. */
  loadPaused: () => Promise<boolean>;
  onChange: () => void;
};

export type MailArchiveView = ReturnType<typeof createMailArchiveView>;

/** Provides the mail of all accounts, from the archive if it is stored and otherwise from the servers. */
export function createMailArchiveView({ archive, sync, remoteMail, loadPaused, onChange }: Dependencies) {
  const shared = { archive, sync, remoteMail, loadPaused, revisions: new FolderRevisions(), onChange };
  const changes = createArchiveChanges(shared);
  const local = joinTables(
    createFolderListing(shared),
    createArchiveListing(shared),
    createArchiveReading({ ...shared, updateFlags: changes.updateFlags }),
    changes,
  );
  return { ...remoteMail, ...local };
}
