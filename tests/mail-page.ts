import { applyFolderToSettings } from '../main/changes/folder-settings.ts';
import type { ExecuteMutation } from '../main/changes/mail-mutation.ts';
import { createMailMutationQueue } from '../main/changes/mail-mutation-queue.ts';
import { createFolderAppearanceOperations } from '../main/mailbox/folder-appearance-operations.ts';
import { createFolderOperations } from '../main/mailbox/folder-operations.ts';
import { createMessageChanges } from '../main/mailbox/message-changes.ts';
import { createMessageListing } from '../main/mailbox/message-listing.ts';
import { createMessageOperations } from '../main/mailbox/message-operations.ts';
import type { ProfileStore } from '../main/profile/profile-document.ts';
import type { MailProvider } from '../main/services/mail/mail-provider.ts';
import type { MailAccount } from '../shared/accounts/account.ts';

type Parts = { store: ProfileStore; mail: MailProvider; execute: ExecuteMutation };

/** The operations of one run of the program that the page uses on messages and folders, over any server. */
export function openMailPage({ store, mail, execute }: Parts) {
  const describeError = (error: unknown) => (error instanceof Error ? error.message : String(error));
  const { load, mutate } = store;
  const queue = createMailMutationQueue({
    ...{ load, mutate, execute, describeError, server: mail },
    changed: () => {},
    applyFolder: applyFolderToSettings,
  });
  const common = { load, mutate, mail, queue, describeError, accountsChanged: () => {} };
  const { operations, seedFolderCatalog } = createFolderOperations(common);
  const changes = createMessageChanges({ ...common, seedFolderCatalog });
  const { listMessages } = createMessageListing(common);
  return {
    ...operations,
    ...createFolderAppearanceOperations(common),
    ...createMessageOperations({ ...common, changes }),
    listMessages,
    queue,
    status: async () => queue.status(await load()),
    /** The newest messages of one folder, named by its path. */
    async list({ id }: MailAccount, folder: string) {
      const query = { accountId: id, folder, exactFolder: true, cursor: {}, preferLive: true };
      return (await listMessages(query)).messages;
    },
  };
}
