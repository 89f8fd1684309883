/*
 * Builds the cloud mailbox parts once and joins their operations into one flat table. The same
 * client and discovery instance go to the mailbox, browser, IMAP and sharing parts, so these work
 * from one last answer of the service. Of the managed IMAP part a single operation enters the
 * table, while sharing receives the whole object.
 */
import type { KeepLetters } from '../compose/shared-drafts/keep-letters.ts';
import { joinTables } from '../kit/join-tables.ts';
import type { ProfileStore } from '../profile/profile-document.ts';
import { createBrowserConnection } from './browser-connection.ts';
import { createCloudMailClient } from './cloud-mail-client.ts';
import { createDiscovery } from './discovery.ts';
import { createMailboxOperations } from './mailbox-operations.ts';
import { createManagedImap } from './managed-imap.ts';
import { createSharing } from './sharing.ts';

/**
 * `load` is left out of the client's needs because `ProfileStore` already supplies it. The whole
 * object is then handed to the client.
 */
type Dependencies = ProfileStore &
  Omit<Parameters<typeof createCloudMailClient>[0], 'load'> &
  Pick<Parameters<typeof createBrowserConnection>[0], 'openExternal' | 'testConnection'> & {
    accountsChanged(): void;
    keepLetters: KeepLetters;
  };

/** Manages mailboxes whose sign-ins the sync service keeps for all the user's devices. */
export function createCloudMail(dependencies: Dependencies) {
  const { load, mutate, accountsChanged, keepLetters, openExternal, testConnection } = dependencies;
  const client = createCloudMailClient(dependencies);
  const discovery = createDiscovery({ load, mutate, client, accountsChanged, keepLetters });
  const shared = { load, mutate, client, discovery };
  const managedImap = createManagedImap(shared);
  return joinTables(
    discovery,
    createMailboxOperations(shared),
    createBrowserConnection({ ...shared, openExternal, testConnection }),
    { connectManagedImap: managedImap.connectManagedImap },
    createSharing({ ...shared, managedImap }),
  );
}

export type CloudMail = ReturnType<typeof createCloudMail>;
