/*
 * Assembles a program for one simulated computer out of many operation factories that share a
 * single in-memory profile. The `computer` object holds what a test looks at: the running program,
 * the lists its windows show, and the passwords that were refused. A restart swaps the program for
 * a new one over the same store, so what was saved survives. Connection tests pass through a
 * wrapper around the mail doors, which notes a password that is tried again after a refusal.
 */
import { createAccountGroups } from '../../main/accounts/account-groups.ts';
import { createAccountOperations } from '../../main/accounts/account-operations.ts';
import { createAccountRemoval } from '../../main/accounts/account-removal.ts';
import { createRailFavorites } from '../../main/accounts/rail-favorites.ts';
import { createComposePreferences } from '../../main/compose/drafts/compose-preferences.ts';
import { createMailSignatures } from '../../main/compose/drafts/mail-signatures.ts';
import { carryMailbox } from '../../main/connected/carried-mailbox.ts';
import { createAddressBookSync } from '../../main/contacts/address-book-sync.ts';
import { createFolderAppearanceOperations } from '../../main/mailbox/folder-appearance-operations.ts';
import { createImageOperations } from '../../main/mailbox/image-operations.ts';
import { createNotificationPreferenceOperations } from '../../main/notices/notification-preference-operations.ts';
import { createSavedSearches } from '../../main/search/saved-searches.ts';
import { createAppearanceOperations } from '../../main/settings/appearance-operations.ts';
import { changeWithoutPublishing } from '../../main/sync/server-copy/unpublished-changes.ts';
import type { AddressBookContact } from '../../shared/contacts/address-book.ts';
import type { MailRule } from '../../shared/rules/mail-rule.ts';
import { createProfileInMemory } from '../profile-in-memory.ts';
import type { MailDoors } from '../stand-ins/mail-doors.ts';
import { createSyncComputer } from '../sync-computer.ts';
import type { SyncService } from '../sync-service/sync-service.ts';

/** A computer with all features whose settings are synced. */
export function createUsedComputer(service: SyncService, name: string, doors: MailDoors) {
  // Created once, outside `start`, so that every program started on this computer reads the same
  // profile.
  const store = createProfileInMemory();
  /** Refused passwords, which the program must not try again for now. */
  const refused = new Set<string>();
  // `start()` runs while this object is still being built. That works because the code in `start`
  // touches `computer` only inside `testConnection`, which must not be called before the object
  // exists.
  const computer = {
    name,
    store,
    refused,
    program: start(),
    isOffline: false,
    /** Continues a sync that was held up. */
    finish: async () => {},
    /** Refused passwords that the program has wrongly tried again. */
    triedAgain: [] as string[],
    /** Settings that windows show but the profile doesn't contain. */
    rules: [] as MailRule[],
    contacts: [] as AddressBookContact[],
    // Asks the stored profile each time, so a sign-out shows at once; without a sync section or a
    // token the answer is false.
    isSignedIn: async () => Boolean((await store.load()).sync?.token),
    // Clearing `refused` first lets the new program try each password once more without that
    // counting as a wrong repeat. `triedAgain` is kept.
    restart() {
      refused.clear();
      computer.program = start();
    },
    /** Opens the windows that load their data from the service. Without an answer the old data stays. */
    async look() {
      // Takes the program once, so a restart during the waits doesn't mix two programs. Rules are
      // read even when signed out; contacts need a sign-in.
      const { program } = computer;
      computer.rules = await program.rules.read().catch(() => computer.rules);
      if (!(await computer.isSignedIn())) return;
      const book = await program.getAddressBook(undefined).catch(() => undefined);
      if (book) computer.contacts = book.contacts;
    },
  };

  function start() {
    // The key joins address and password, so a corrected password for the same address is a new
    // attempt and not a repeat.
    const testConnection: MailDoors['testConnection'] = async (account) => {
      const { email, password } = account;
      const key = `${email} ${password}`;
      if (refused.has(key)) computer.triedAgain.push(key);
      // A refusal is recognised by the list growing during the call: with 2 entries before and 3
      // after, this key is remembered. The check sits in `finally` because a refusal may also
      // arrive as an exception.
      const count = doors.refused.length;
      try {
        return await doors.testConnection(account);
      } finally {
        if (doors.refused.length > count) refused.add(key);
      }
    };
    const sync = createSyncComputer(service, {}, { ...doors, testConnection }, store);
    const { origin, fetch: fetchImpl } = service;
    const nothing = () => {};
    const queue = { listingFolder: (_: unknown, __: unknown, folder: string) => folder };
    // Later spreads win when names collide, so the settings operations at the end override the
    // same names from `sync` and the factories above.
    return {
      ...sync,
      ...createAccountOperations({
        ...store,
        mail: doors,
        clipboard: { writeText: async () => {} },
        mailOAuth: { forget: nothing },
        carryMailbox,
        signInWorks: nothing,
        syncMailboxChanges: async () => {},
      }),
      ...createAccountRemoval({ ...store, signIns: [], localCopies: [], changeWithoutPublishing }).operations,
      ...createAccountGroups(store),
      ...createRailFavorites(store),
      ...createAppearanceOperations(store),
      ...createSavedSearches(store),
      ...createComposePreferences(store),
      ...createMailSignatures(store),
      ...createFolderAppearanceOperations({ ...store, queue }),
      ...createImageOperations({
        ...store,
        loadImage: async () => null,
        recentImageMessages: { record: nothing, includes: () => false },
        accountsChanged: nothing,
        hasSharedSettingsConflict: () => false,
      }),
      ...createNotificationPreferenceOperations({
        ...store,
        notificationsChanged: nothing,
        wakeAnnouncements: nothing,
      }),
      ...createAddressBookSync({ ...store, origin, fetchImpl, onChange: nothing }),
      ...sync.settings.operations,
    };
  }

  return computer;
}
export type UsedComputer = ReturnType<typeof createUsedComputer>;
