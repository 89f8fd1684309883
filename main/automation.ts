/*
 * Sets up the background work of the desktop program and the page operations that belong to it.
 * Separate loops poll for new mail, reminders and announcements, and also for releases if a
 * version is given; `start` and `stop` act on them together. The features are tied by callbacks:
 * saving rules or notification preferences gets a callback that wakes the new-mail loop, and the
 * rule view reads the outcomes which that loop's poll reports. They share the profile through
 * `load` and `mutate`.
 */
import type { CloudMailCapabilities } from '../shared/connected/capabilities.ts';
import type { LocalArchive } from './archive/local-archive.ts';
import { joinTables } from './kit/join-tables.ts';
import { createPeriodicLoop } from './kit/waiting/periodic-loop.ts';
import type { MailAccess } from './mail/access/mail-access.ts';
import type { createMailbox } from './mailbox/mailbox.ts';
import { createAnnouncementPoll, type ProductAnnouncement } from './notices/announcement-poll.ts';
import type { MailReminderNotice } from './notices/desktop-notices.ts';
import { createNotificationPoll, type NewMailNotice } from './notices/new-mail-poll.ts';
import { createNotificationPreferenceOperations } from './notices/notification-preference-operations.ts';
import { createReleasePoll } from './notices/release-poll.ts';
import { createRuleOutcomes } from './notices/rule-outcomes.ts';
import type { ProfileStore } from './profile/profile-document.ts';
import { createLocalMailReminders } from './reminders/local-mail-reminders.ts';
import { createMailReminders } from './reminders/mail-reminders.ts';
import { createDesktopMailReminders, type GmailReminders } from './reminders/service-mail-reminders.ts';
import { createMailRuleSaving } from './rules/mail-rule-saving.ts';
import { createMailRuleView } from './rules/mail-rule-view.ts';
import type { AccountSync } from './sync/account-sync.ts';
import type { SyncSession } from './sync/session/sync-session.ts';
import { createSharedMailRules } from './sync/shared-rules/shared-mail-rules.ts';
import { createDesktopMailTranslation } from './translation/mail-translation.ts';

/**
 * Shared by the announcement and release loops. It is five times the new-mail interval and twenty
 * times the reminder interval.
 */
const PRODUCT_NOTIFICATION_INTERVAL = 300_000;

export type AutomationNotices = {
  /** Whether this desktop shows notices at all. */
  supported(): Promise<boolean>;
  /** Set when the program or the session is ending. A notice marked as shown now might never be seen. */
  isEnding(): boolean;
  showNewMail(notice: NewMailNotice): Promise<void>;
  showReminder(notice: MailReminderNotice): Promise<void>;
  showProductNotification(announcement: Omit<ProductAnnouncement, 'id'>): Promise<void>;
};

type Dependencies = ProfileStore & {
  mailbox: Pick<ReturnType<typeof createMailbox>, 'queue' | 'notificationMail' | 'markUnread'>;
  /** Rejects when the message no longer exists. */
  resolveMessage: MailAccess['resolveMailReminder'];
  findPresentPlace: LocalArchive['findPresentPlace'];
  gmailReminders: GmailReminders;
  /** The functions that the sync service offers to a session. */
  capabilities(session: SyncSession): CloudMailCapabilities;
  accountSync: Pick<AccountSync, 'request' | 'syncMailboxChanges'>;
  desktop: AutomationNotices;
  /** The running version, in builds that announce newer ones. */
  tellsReleasesAfter?: string | undefined;
  syncOrigin: string;
  fetchImpl: typeof fetch;
};

/** Connects the features that work by themselves: rules, notices, reminders and translation. */
export function createAutomation(dependencies: Dependencies) {
  const { load, mutate, mailbox, resolveMessage, findPresentPlace, gmailReminders, capabilities } =
    dependencies;
  const { accountSync, desktop, syncOrigin: origin, fetchImpl } = dependencies;
  const { tellsReleasesAfter: version } = dependencies;
  const { queue } = mailbox;

  // One instance must serve both sides: the new-mail poll reports into it, and the rule view reads
  // from it. With two instances the view would never see a reported outcome.
  const ruleOutcomes = createRuleOutcomes();
  const sharedRules = createSharedMailRules({
    load,
    mutate,
    fetchImpl,
    origin,
    syncCopy: accountSync.syncMailboxChanges,
    // The arrow function is needed because `notifier` is declared further down. Passing
    // `notifier.wake` directly would read the constant before it is initialised and throw while
    // this function is still running. For the same reason the callback must not be called during
    // creation.
    onHandoff: () => notifier.wake(),
  });
  // This poll is started in two ways: by its loop, and by `newMailArrived`, which also passes an
  // account id.
  const pollNewMail = createNotificationPoll({
    readState: sharedRules.notificationState,
    mail: mailbox.notificationMail,
    notify: desktop.showNewMail,
    reportRule: ruleOutcomes.report,
  });
  const notifier = createPeriodicLoop(pollNewMail, 60_000);
  const ruleView = createMailRuleView({
    load,
    readRules: sharedRules.read,
    mutations: queue,
    ruleOutcome: ruleOutcomes.outcomeOf,
  });

  const reminders = createMailReminders({
    load,
    queue,
    notify: desktop.showReminder,
    isEnding: desktop.isEnding,
    local: createLocalMailReminders({
      load,
      mutate,
      markUnread: mailbox.markUnread,
      resolve: resolveMessage,
      findPresentPlace,
    }),
    cloud: createDesktopMailReminders({
      load,
      mutate,
      fetchImpl,
      origin,
      gmail: gmailReminders,
      // The capabilities are looked up for the given session at each call, not once at creation. A
      // missing value counts as disabled, since only `true` passes.
      enabled: (session) => capabilities(session).mailReminders === true,
    }),
  });
  const reminderNotifier = createPeriodicLoop(reminders.poll, 15_000);

  const productNews = {
    load,
    mutate,
    canNotify: desktop.supported,
    notify: desktop.showProductNotification,
  };
  // Combines two reasons to give up into the one check that a poll receives. Both are evaluated
  // again at each call, so if the program begins to end during a poll, the next check returns
  // false even though the loop is still current.
  const createNewsLoop = (poll: (isCurrent: () => boolean) => Promise<void>) =>
    createPeriodicLoop(
      (isCurrent) => poll(() => isCurrent() && !desktop.isEnding()),
      PRODUCT_NOTIFICATION_INTERVAL,
    );
  const { request } = accountSync;
  const announcementNotifier = createNewsLoop(createAnnouncementPoll({ ...productNews, request }));
  const loops = [notifier, reminderNotifier, announcementNotifier];
  // Without a version there is nothing to compare releases with, so the list stays at three loops.
  // With one, the fourth is added here, before `start` or `stop` can go through the list.
  if (version !== undefined) {
    loops.push(createNewsLoop(createReleasePoll({ ...productNews, fetchImpl, version })));
  }

  return {
    wakeNewMail: notifier.wake,
    /** Another feature has found new mail in this account, so notices and rules look at once. */
    newMailArrived(accountId: string) {
      // Taking the check from the notifier ties this extra poll to the loop's current run: it can
      // be abandoned on the same condition. The caller gets no promise, so a failure is dropped
      // here; otherwise it would become an unhandled rejection.
      const isCurrent = notifier.current();
      if (isCurrent()) pollNewMail(isCurrent, accountId).catch(() => {});
    },
    wakeReminders: reminderNotifier.wake,
    wakeAnnouncements: announcementNotifier.wake,
    sharedRuleDestinations: sharedRules.destinations,
    start() {
      for (const loop of loops) loop.start();
    },
    stop() {
      for (const loop of loops) loop.stop();
    },
    operations: joinTables(
      ruleView.operations,
      createMailRuleSaving({
        load,
        queue,
        withLocalRuleOutcomes: ruleView.withLocalRuleOutcomes,
        saveRules: sharedRules.save,
        notificationsChanged: notifier.wake,
      }),
      createNotificationPreferenceOperations({
        load,
        mutate,
        notificationsChanged: notifier.wake,
        wakeAnnouncements: announcementNotifier.wake,
      }),
      reminders.operations,
      createDesktopMailTranslation({
        load,
        fetchImpl,
        origin,
        // Passes on the capability's own value, unlike the reminders above, which reduce theirs to
        // true or false.
        capabilities: (session) => capabilities(session).mailTranslation,
      }),
    ),
  };
}
