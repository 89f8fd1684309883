import { mailError } from '../bridge/mail-error.ts';
import { applyFolderToSettings } from '../changes/folder-settings.ts';
import { createMailMutationQueue } from '../changes/mail-mutation-queue.ts';
import type { QueuedProfileStore } from '../profile/profile-store.ts';
import { createExternalImageLoader } from '../services/mail/external-images.ts';
import type { MailProvider } from '../services/mail/mail-provider.ts';
import type { FileDialogs } from '../shell/desktop-shell.ts';
import { createAttachmentOperations } from './attachment-operations.ts';
import { createFolderAppearanceOperations } from './folder-appearance-operations.ts';
import { createFolderOperations } from './folder-operations.ts';
import { createImageOperations } from './image-operations.ts';
import { createMessageChanges } from './message-changes.ts';
import { createMessageListing } from './message-listing.ts';
import { createMessageOperations } from './message-operations.ts';
import { createQueuedChanges } from './queued-change.ts';
import { createRecentImages } from './recent-images.ts';

type Dependencies = {
  store: QueuedProfileStore;
  /** The mail servers of all accounts. */
  mail: MailProvider;
  dialogs: FileDialogs;
  accountsChanged: () => void;
  archiveChanged: () => void;
};

/** All that the user does with messages and folders, and the queue that brings it to the servers. */
export function createMailbox({ store, mail, dialogs, accountsChanged, archiveChanged }: Dependencies) {
  const { load, mutate } = store;
  const { execute } = createQueuedChanges({ liveMail: mail });
  const queue = createMailMutationQueue({
    load,
    mutate,
    execute,
    describeError: mailError,
    changed() {
      accountsChanged();
      archiveChanged();
    },
    applyFolder: applyFolderToSettings,
    server: mail,
  });
  const folders = createFolderOperations({ load, mail, queue });
  const changes = createMessageChanges({ load, queue, seedFolderCatalog: folders.seedFolderCatalog });
  const recentImages = createRecentImages();
  const shared = { ...store, mail, queue, describeError: mailError, accountsChanged, recentImages };

  const operations = {
    ...folders.operations,
    ...createFolderAppearanceOperations(shared),
    ...createMessageListing(shared),
    ...createMessageOperations({ ...shared, changes }),
    ...createAttachmentOperations({ ...shared, liveMail: mail, dialogs }),
    ...createImageOperations({ ...shared, loadImage: createExternalImageLoader() }),
  };
  return { operations, queue };
}
