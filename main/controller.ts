/*
 * Builds the services of the mail program around one profile store and joins their operations into
 * the table that the page calls. A change to the profile goes through the store's mutate, and the
 * store's followers then pass the states before and after it to the connections, the archive, the
 * queue of mail changes and the shared settings. Many services need each other, so they are linked
 * by functions that look up the other service when called, not when created. Web requests of the
 * automatic sync wait for a promise that start() resolves once the profile is open. Stopping runs
 * in a fixed order and ends with the last profile write.
 */
import type { SnapshotNews } from '../shared/bridge/desktop-bridge.ts';
import type { Served } from '../shared/bridge/operation.ts';
import type { OperationTable } from '../shared/bridge/operations.ts';
import type { updateOperations } from '../shared/update/operations.ts';
import { createAccountGroups } from './accounts/account-groups.ts';
import { createAccountOperations } from './accounts/account-operations.ts';
import { createAccountRemoval } from './accounts/account-removal.ts';
import { createRailFavorites } from './accounts/rail-favorites.ts';
import { createBrowserSignIn } from './accounts/sign-in/browser-sign-in.ts';
import { createMailOAuth } from './accounts/sign-in/mail-oauth.ts';
import { createMicrosoftOAuth } from './accounts/sign-in/microsoft-oauth.ts';
import type { MailOAuthEnvironment } from './accounts/sign-in/sign-in-environment.ts';
import { findAccount } from './accounts/stored-account.ts';
import type { Vault } from './accounts/vault.ts';
import { createArchivePreferenceOperations } from './archive/archive-preference-operations.ts';
import { createMailBackup } from './archive/backup/mail-backup.ts';
import { createUnfinishedBackup } from './archive/backup/unfinished-backup.ts';
import { followAccounts } from './archive/follow-accounts.ts';
import { forgetOtherMailboxes } from './archive/forget-other-mailboxes.ts';
import { createLocalArchive } from './archive/local-archive.ts';
import type { MailArchive } from './archive/store/mail-archive.ts';
import type { OfflineMail } from './archive/store/offline-mail.ts';
import { type AutomationNotices, createAutomation } from './automation.ts';
import { createCalendar } from './calendar/calendar.ts';
import { createGoogleCalendarOnUse } from './calendar/google/google-calendar-on-use.ts';
import type { GoogleCalendarStores } from './calendar/google/google-calendar-service.ts';
import { createDesktopCalendarSync } from './calendar/shared-calendar.ts';
import { type DraftAttachmentStore, removeUnusedAttachments } from './compose/drafts/draft-attachments.ts';
import { publicDrafts } from './compose/drafts/stored-draft.ts';
import { publicSchedule } from './compose/schedule/scheduled-mail.ts';
import { createDraftStorage } from './compose/shared-drafts/draft-storage.ts';
import { createKeepLetters } from './compose/shared-drafts/keep-letters.ts';
import { carryMailbox } from './connected/carried-mailbox.ts';
import { createCloudMail } from './connected/cloud-mail.ts';
import { createConnectedOperations } from './connected/connected-operations.ts';
import { createReroutingNews } from './connected/former-sign-ins.ts';
import { createGatewayMail } from './connected/gateway-mail.ts';
import { createAddressBookSync } from './contacts/address-book-sync.ts';
import { createDesktopContactProviderImport } from './contacts/contact-provider-import.ts';
import { fromEarlierVersion } from './earlier-profiles.ts';
import { createGmailOnUse } from './gmail/gmail-on-use.ts';
import { sameJson } from './kit/input/json-document.ts';
import { joinTables } from './kit/join-tables.ts';
import { createPeriodicLoop } from './kit/waiting/periodic-loop.ts';
import { KeptConnections } from './mail/imap/kept-connections.ts';
import { forgetConnections } from './mail/service/forget-connections.ts';
import { createMailServiceOnUse } from './mail/service/mail-service-on-use.ts';
import { createMailbox } from './mailbox/mailbox.ts';
import { createMailboxRoutes } from './mailbox/mailbox-route.ts';
import { createWebLinks } from './mailbox/web-links.ts';
import { createProfileStore } from './profile/profile-store.ts';
import { PROFILE_RULES } from './profile-rules.ts';
import { createRenamedFolders } from './rules/renamed-folder.ts';
import { createSavedSearches } from './search/saved-searches.ts';
import { createAppearanceOperations } from './settings/appearance-operations.ts';
import type { Clipboard, FileDialogs, OpenAddress, SecretStore } from './shell/desktop-shell.ts';
import { createStateSnapshot } from './state-snapshot.ts';
import { createAccountSync } from './sync/account-sync.ts';
import { changeWithoutPublishing } from './sync/server-copy/unpublished-changes.ts';
import { createSyncConnectivity } from './sync/service/connectivity.ts';
import { watchServiceReturn } from './sync/service/service-return.ts';
import { SYNC_ORIGIN } from './sync/service/sync-origin.ts';
import { restoreSyncProfile } from './sync/session/sync-profiles.ts';
import { createSharedSettings } from './sync/shared-settings/shared-settings.ts';
import { createWriting, type WritingNotices } from './writing.ts';

/**
 * What the surrounding program supplies: storage, dialogs, network access and callbacks. The
 * services get these passed in, which lets the tests replace the vault, the archive or fetch.
 */
type ControllerOptions = {
  vault: Vault;
  draftAttachments: DraftAttachmentStore;
  archive: MailArchive;
  /** The archive of connected Gmail mailboxes, ordered by date. */
  gmailArchive: MailArchive;
  offlineMail: OfflineMail;
  /** The file that maps Gmail's message ids to message numbers. */
  gmailIndex: string;
  calendarVault: Vault;
  secrets: SecretStore;
  version: string;
  googleCalendar: GoogleCalendarStores;
  syncOrigin?: string | undefined;
  /**
   * Used twice: automation gets the whole object as its desktop, while writing takes showAdvice
   * from it.
   */
  notices: AutomationNotices & WritingNotices;
  /**
   * If false, automation receives undefined in place of the version.
   */
  tellsReleases: boolean;
  updates: Served<typeof updateOperations>;
  /** Used for all web services. */
  fetchImpl?: typeof fetch;
  dialogs: FileDialogs;
  clipboard: Clipboard;
  openAddress: OpenAddress;
  /** The process environment, including the sign-in clients of this build and this user. */
  oauthEnv: MailOAuthEnvironment;
  /**
   * Called with an id when mail has arrived in one mailbox, and without one when accounts,
   * settings or the session may have changed.
   */
  accountsChanged: (accountId?: string) => void;
  /**
   * Carries just the part of the state that changed, for example { sync } after a sync run or {
   * mailMutations } after a change in the queue.
   */
  snapshotChanged: (news: SnapshotNews) => void;
  archiveChanged: () => void;
};

/**
 * start() may be called while the profile can't be opened yet; its work then waits for the
 * opening. The methods don't use their receiver, so they can be taken off the object and called on
 * their own.
 */
export type Controller = {
  /** Every operation that the page can call. */
  operations: OperationTable;
  /**
   * Reads the stored mail while the window is still opening, and asks the sync service for drafts, so that the page
   * gets its first state and list at once.
   */
  warmUp(): Promise<void>;
  /** Starts the background work. Called once the page has loaded. */
  start(): void;
  /** Called after the computer has slept: mailboxes may have changed on other devices, and delayed work can continue. */
  resume(): Promise<void>;
  /** Stops the background work. Resolves when everything is stored. */
  stop(): Promise<void>;
};

/** Creates all services and combines their operations for the bridge. Nothing is read or started yet. */
export function createController(options: ControllerOptions): Controller {
  // The defaults here and for fetchImpl also apply if the option is present but undefined.
  const { vault, version, syncOrigin = SYNC_ORIGIN, openAddress, oauthEnv } = options;
  const { dialogs, clipboard, draftAttachments, archive, gmailArchive, offlineMail } = options;
  const { accountsChanged, snapshotChanged, archiveChanged, fetchImpl = fetch } = options;
  // One set of connections for the whole controller. Direct mail uses it, and account changes,
  // waking from sleep and stopping clear it, so a second set would keep connections that none of
  // these reach.
  const connections = new KeptConnections();
  // The followers name services that are declared further down, such as localArchive, writing and
  // mailbox. This works because the functions read those constants when a change arrives. Passing
  // localArchive.sync.wake itself would read the constant before it exists and throw.
  const store = createProfileStore({
    vault,
    // The steps build on each other: the old format is converted first, then the sync profile is
    // restored, and the attachments are pruned by the result. Pruning by the stored form could
    // miss drafts that are found under other names there.
    async restore(stored) {
      const profile = restoreSyncProfile(fromEarlierVersion(stored), syncOrigin);
      // Without a profile file nothing is pruned: the file may be restored later, and its drafts need their attachments.
      if (await vault.exists()) await draftAttachments.prune(profile);
      return profile;
    },
    rules: PROFILE_RULES,
    followers: [
      forgetConnections(connections),
      followAccounts({
        wake: (accountId) => localArchive.sync.wake(accountId),
        connectionChanged: (...change) => localArchive.sync.connectionChanged(...change),
        pauseChanged: (paused) => localArchive.sync.pauseChanged(paused),
      }),
      forgetOtherMailboxes(offlineMail),
      removeUnusedAttachments(draftAttachments),
      (before, after) => {
        // Compares contents, not object identity, so a change elsewhere in the profile neither
        // announces accounts nor wakes the outbox.
        if (sameJson(before.accounts, after.accounts)) return;
        accountsChanged();
        writing.resume();
      },
      (before, after) => {
        // The status is computed for both states and sent if it differs. When a first change is
        // queued for an unreachable server, for instance, pending goes from 0 to 1 and the page
        // hears of it once; a change of theme leaves both equal and sends nothing.
        const status = mailbox.queue.status(after);
        if (!sameJson(status, mailbox.queue.status(before))) snapshotChanged({ mailMutations: status });
      },
      (before, after) => sharedSettings.localChanged(before, after),
    ],
  });
  const { load, mutate, serializeWrites } = store;

  // Addresses for signing in are marked as secret for the shell. Ordinary web links further down
  // get openAddress without this mark.
  const openSignIn = (address: string) => openAddress(address, { isSecret: true });
  const mailOAuth = createMailOAuth({ load, mutate, fetchImpl, openExternal: openSignIn, env: oauthEnv });
  const microsoftOAuth = createMicrosoftOAuth({ load, mutate, fetchImpl, openExternal: openSignIn });
  // Requests of cloud mail, account sync and the connectivity check go through this wrapper, so
  // their answers can reveal that the service is back. Other services use fetchImpl directly. A
  // failure of the work that follows is dropped, since no caller waits for it.
  const syncFetch = watchServiceReturn(fetchImpl, () => void accountSync.serviceReturned().catch(() => {}));
  const draftStorage = createDraftStorage({
    load,
    mutate,
    dialogs,
    attachmentStore: draftAttachments,
    syncOrigin,
    fetchImpl,
  });
  // Shared by cloud mail, the connected operations and signing out, so that all three treat
  // letters in the same way before a mailbox or session goes.
  const keepLetters = createKeepLetters(draftStorage);
  const cloudMail = createCloudMail({
    load,
    mutate,
    fetchImpl: syncFetch,
    syncOrigin,
    accountsChanged,
    openExternal: openSignIn,
    // A new account has no route yet, and the default route would use IMAP for Gmail too.
    testConnection: async (account, ...access) =>
      (account.provider === 'gmail' ? await gmail.mail() : remoteMail).testConnection(account, ...access),
    // Account sync is created later and itself calls cloudMail.refresh, so one of the two has to
    // be looked up late.
    invalidateSession: (session) => accountSync.clearSession(session),
    keepLetters,
  });
  // Gmail and cloud mail depend on each other: Gmail takes its access tokens from cloud mail,
  // which in turn tests new Gmail accounts through Gmail.
  const gmail = createGmailOnUse({
    fetchImpl,
    secrets: options.secrets,
    indexFile: options.gmailIndex,
    // Passes on the account alone. For a rejected token the same function is handed over whole, so
    // any further arguments reach it.
    getAccessToken: (account) => cloudMail.getAccessToken(account),
    rejectAccessToken: cloudMail.getAccessToken,
  });
  const routes = createMailboxRoutes({
    load,
    directMail: (context) => createMailServiceOnUse({ ...context, connections }),
    mailOAuth,
    microsoftOAuth,
    cloudMail,
    gatewayMail: createGatewayMail(cloudMail.operation),
    gmailMail: gmail.mail,
    // Each finder leaves out the part that it has dealt with itself. Mail found by 'list' goes to
    // automation and wakes the archive, but the list isn't told to reload. Mail found by 'archive'
    // goes to automation and to the page, but doesn't wake the archive again. Mail found by
    // 'notices' wakes the archive and informs the page, but isn't sent back to automation.
    onArrival(accountId, finder) {
      if (finder !== 'notices') automation.newMailArrived(accountId);
      if (finder === 'notices' || finder === 'list') archiveSync.wake(accountId, 'INBOX');
      if (finder === 'notices' || finder === 'archive') accountsChanged(accountId);
    },
  });
  const { remoteMail } = routes;
  const localArchive = createLocalArchive({
    load,
    current: store.current,
    archive,
    gmailArchive,
    archiveChanged,
    gmail: gmail.archiveSource,
    remoteMail,
  });
  const { mail, sync: archiveSync } = localArchive;
  const calendar = createCalendar({
    vault: options.calendarVault,
    dialogs,
    shared: createDesktopCalendarSync({ load, origin: syncOrigin, fetchImpl }),
  });
  const googleCalendar = createGoogleCalendarOnUse({
    load,
    fetchImpl,
    dialogs,
    oauthEnv,
    openExternal: openSignIn,
    origin: syncOrigin,
    ...options.googleCalendar,
  });
  const mailbox = createMailbox({
    ...routes,
    store,
    calendar,
    localArchive,
    offlineMail,
    dialogs,
    accountsChanged,
    hasSharedSettingsConflict: (profile) => sharedSettings.conflict(profile),
    sharedRuleDestinations: (accountId) => automation.sharedRuleDestinations(accountId),
    // Once a folder has settled, the rules for new mail may be able to go on and the sync service
    // may have something to learn. The sync isn't awaited, so the mailbox doesn't wait for the
    // network.
    folderSettled() {
      automation.wakeNewMail();
      void syncMailboxChanges();
    },
    renamedFolder: createRenamedFolders({ load, syncSettings: () => syncRunAuto() }),
  });
  const sharedSettings = createSharedSettings({
    load,
    mutate,
    fetchImpl,
    origin: syncOrigin,
    onChange: accountsChanged,
  });
  // An idle window requests nothing, so this loop fetches changes from other devices.
  const settingsLoop = createPeriodicLoop(() => sharedSettings.refresh(), 60_000);
  const accountSync = createAccountSync({
    load,
    mutate,
    dialogs,
    syncOrigin,
    fetchImpl: syncFetch,
    openExternal: openSignIn,
    // Wakes just what the changed sections concern. With ['mailRules'] new mail is looked at
    // again; with ['notificationPreferences'] the announcements are woken as well; any other
    // section leads to accountsChanged alone.
    settingsChanged(sections) {
      const hasNotices = sections.includes('notificationPreferences');
      if (hasNotices || sections.includes('mailRules')) automation.wakeNewMail();
      // The quiet hours may have been changed.
      if (hasNotices) automation.wakeAnnouncements();
      accountsChanged();
    },
    sessionChanged() {
      automation.wakeAnnouncements();
      accountsChanged();
    },
    runEnded: (sync) => snapshotChanged({ sync }),
    // A failed refresh of the mailboxes is ignored so that the shared settings still get their
    // turn. A failure of the shared settings does reach the caller.
    async refreshConnectedMail({ refreshSharedSettings = false } = {}) {
      await cloudMail.refresh().catch(() => {});
      if (refreshSharedSettings) await sharedSettings.refresh(true);
    },
    carryMailbox,
    testConnection: remoteMail.testConnection,
  });
  const { syncMailboxChanges } = accountSync;
  // These two are taken out because the operation table below offers wider versions under the same
  // names. Code in this function that calls syncRunAuto gets the narrow one, which runs the
  // account sync without the steps added there.
  const { syncLogout, syncRunAuto, ...syncOperations } = accountSync.operations;
  // readAttachments stands after the spread so that it replaces the archive's own version with
  // that of the mailbox.
  const writing = createWriting({
    storage: draftStorage,
    mail: { ...mail, readAttachments: mailbox.readAttachments },
    dialogs,
    accountsChanged,
    connectionTrouble: cloudMail.connectionTrouble,
    firstAnswer: cloudMail.firstAnswer,
    notify: options.notices.showAdvice,
  });
  const automation = createAutomation({
    load,
    mutate,
    mailbox,
    fetchImpl,
    syncOrigin,
    resolveMessage: remoteMail.resolveMailReminder,
    findPresentPlace: localArchive.findPresentPlace,
    gmailReminders: gmail.reminders,
    capabilities: cloudMail.capabilities,
    accountSync,
    desktop: options.notices,
    tellsReleasesAfter: options.tellsReleases ? version : undefined,
  });
  // Given to both the account operations and the browser sign-in, so the archive is told whichever
  // of them succeeds.
  const signInWorks = (accountId: string) => archiveSync.connectionChanged(accountId, false);
  // Each local copy has to offer removeAccount. The vault's removeDamaged is wrapped under that
  // name and called without the vault as its receiver, so it can't rely on this.
  const accountRemoval = createAccountRemoval({
    changeWithoutPublishing,
    load,
    mutate,
    schedule: publicSchedule,
    signIns: [mailOAuth, microsoftOAuth],
    localCopies: [archiveSync, offlineMail, { removeAccount: vault.removeDamaged }],
  });

  const unfinishedBackup = createUnfinishedBackup({ load, mutate });

  /** Resolves when the page has had time to load its first list, which web requests would delay. */
  const { promise: mayAskWeb, resolve: letAskWeb } = Promise.withResolvers<void>();
  // Needed because the profile may open after stop() was called. The waiting start would otherwise
  // begin work on an archive that is already closed.
  let isStopped = false;
  // Letting web requests go first doesn't put them ahead: whatever waits for the promise runs
  // after this function has returned, when the archive, writing and automation have been started.
  // Cleaning up removed archives and an unfinished backup is optional here, so its failures are
  // dropped.
  function startBackgroundWork() {
    if (isStopped) return;
    letAskWeb();
    archiveSync.start();
    mailbox.queue.wake();
    writing.start();
    automation.start();
    accountRemoval.clearRemovedArchives().catch(() => {});
    unfinishedBackup.remove().catch(() => {});
  }

  // The state snapshot gets a copy of sharedSettings whose refresh waits for mayAskWeb. A first
  // getState can therefore answer from stored data before any shared settings are requested.
  return {
    operations: joinTables(
      createStateSnapshot({
        load,
        version,
        syncOrigin,
        mailOAuth,
        accountSync,
        cloudMail: { capabilities: ({ sync }) => cloudMail.capabilities(sync) },
        reroutingNews: createReroutingNews({ mutate }),
        sharedSettings: { ...sharedSettings, refresh: () => mayAskWeb.then(() => sharedSettings.refresh()) },
        sharedDrafts: writing.sharedDrafts,
        mutations: mailbox.queue,
        localDrafts: publicDrafts,
        localSchedules: publicSchedule,
        secrets: options.secrets,
      }),
      createAccountOperations({
        load,
        mutate,
        mail: remoteMail,
        clipboard,
        mailOAuth,
        carryMailbox,
        signInWorks,
        syncMailboxChanges,
      }),
      accountRemoval.operations,
      createBrowserSignIn({
        load,
        mutate,
        mail: remoteMail,
        mailOAuth,
        microsoftOAuth,
        carryMailbox,
        signInWorks,
      }),
      createAccountGroups({
        // Groups are sent to the other devices after the local change is stored. The page gets its
        // result without waiting for that.
        async mutate(change) {
          const result = await mutate(change);
          void syncMailboxChanges();
          return result;
        },
      }),
      createRailFavorites({ mutate }),
      createAppearanceOperations({ mutate }),
      createSavedSearches({ mutate }),
      googleCalendar.operations,
      automation.operations,
      syncOperations,
      {
        // Cloud mail is cancelled first, so that no sign-in or request of it goes on while the
        // session ends. The syncLogout passed on is the constant taken from account sync, not this
        // method, so there is no recursion.
        async syncLogout() {
          cloudMail.cancel();
          return keepLetters({}, syncLogout);
        },
        // Returns at once and leaves the start to the promise. If the page calls this before
        // start(), everything below waits; if it calls later, it begins right away. After a stop()
        // that came before the profile opened, the promise stays unresolved and nothing starts.
        async startAutomaticSync() {
          void mayAskWeb.then(() => {
            accountSync.startAutomaticSync();
            cloudMail.start();
            settingsLoop.start();
            mailbox.queue.wake();
          });
        },
        // The steps run one after another. A failed account sync ends the call here, whereas a
        // failed refresh of the mailboxes is ignored. The queue is woken last, when the mailboxes
        // and settings that its changes may need are up to date.
        async syncRunAuto() {
          await syncRunAuto();
          await cloudMail.refresh().catch(() => {});
          await sharedSettings.refresh(true);
          mailbox.queue.wake();
        },
      },
      createSyncConnectivity({ fetch: syncFetch, syncOrigin }),
      createConnectedOperations({
        load,
        cloudMail,
        syncRunAuto,
        keepLetters,
      }),
      createAddressBookSync({ load, origin: syncOrigin, fetchImpl, onChange: accountsChanged }),
      createDesktopContactProviderImport({
        load,
        origin: syncOrigin,
        fetchImpl,
        openExternal: openSignIn,
      }),
      sharedSettings.operations,
      mailbox.operations,
      calendar.api,
      createArchivePreferenceOperations({
        load,
        mutate,
        offlineMail,
        archiveSync,
        clearRemovedArchives: accountRemoval.clearRemovedArchives,
        forgetRefusedSignIns: () => connections.refused.forgetAll(),
      }),
      createMailBackup({
        dialogs,
        mail,
        unfinished: unfinishedBackup,
        // Loads the profile again for each request, so a backup sees the account as it is stored
        // at that moment.
        account: async (id) => findAccount(await load(), id),
      }),
      writing.operations,
      createWebLinks({ openAddress }),
      options.updates,
    ),
    // The list is read with cacheOnly, so it needs no mail server. The shared drafts aren't held
    // back by mayAskWeb, which makes them the exception to the rule that the web waits for the
    // first list.
    async warmUp() {
      const profile = await load();
      await Promise.all([
        mailbox.operations.listMessages({ cacheOnly: true }),
        writing.sharedDrafts(profile),
      ]);
    },
    start() {
      // Waits for the page to open the profile: with a locked keyring, each attempt asks the user for a password.
      void store.opened.then(startBackgroundWork);
    },
    // Connections from before the sleep are dropped first, since the other side may have closed
    // them long ago. The queue is woken last, after the session and the mailboxes had a chance to
    // be renewed, and also if either of the two failed.
    async resume() {
      connections.forgetAll();
      automation.wakeReminders();
      writing.resume();
      await Promise.allSettled([accountSync.renewDeviceSession(), cloudMail.refresh()]);
      mailbox.queue.wake();
    },
    // Sets the flag before anything is awaited, so a profile that opens meanwhile starts nothing.
    // The queue is stopped before the archive, and finally ensures that the archive is stopped
    // even if the queue fails. Connections are dropped after that, because the queue and writing
    // may still need them to finish.
    async stop() {
      isStopped = true;
      settingsLoop.stop();
      automation.stop();
      void googleCalendar.cancel();
      // All parts are stopped even if one fails, so that a damaged archive doesn't cut off a letter being sent.
      await Promise.allSettled([mailbox.queue.stop().finally(() => localArchive.stop()), writing.stop()]);
      connections.forgetAll();
      await gmail.close();
      // An empty task takes its place behind the writes that are already waiting, so its end means
      // that they are done. Without it, a change made just before closing could be lost.
      await serializeWrites(() => {});
    },
  };
}
