import type { MailAccount } from '../../shared/accounts/account.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';
import {
  type NotificationPreferences,
  notificationPreferences,
} from '../../shared/notices/notification-preferences.ts';
import { type MailRule, type MailRuleOutcome, mailRules } from '../../shared/rules/mail-rule.ts';
import { mailboxKey } from '../accounts/mailbox-identity.ts';
import { sameJson } from '../kit/input/json-document.ts';
import { mailError } from '../kit/mail-error.ts';
import { refusalOf } from '../kit/mail-refusal.ts';
import { isPauseOver } from '../kit/waiting/pause-over.ts';
import { createSerialQueue } from '../kit/waiting/serial-queue.ts';
import type { InboxNotificationPage, InboxPosition } from '../mail/access/mail-access.ts';
import type { NotificationMail } from '../mailbox/mailbox.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { applyInboxRules, createRuleTally, type RuleTally } from '../rules/inbox-rules.ts';
import { mailRuleVersion } from '../rules/stored-mail-rules.ts';
import { notificationText } from './notification-text.ts';
import { isQuietNow } from './quiet-now.ts';
import { createReturnedMail } from './returned-mail.ts';

const INTERVAL_MS = 60_000;
const LONGEST_PAUSE_MS = 300_000;
/** The most letters that the rules can change at once. The others wait for the next check. */
const MOST_SORTED = 1_000;

/** Gmail has a history id instead of UIDs. */
type Checkpoint = InboxPosition & { historyId?: string };
type MailboxPollState = {
  identity: string;
  position?: InboxPosition;
  /** The last check left new letters for the next one. */
  isBehind?: boolean;
  delay: number;
  notificationsEnabled: boolean;
  afterNotifications?: Checkpoint;
  hasRules?: boolean;
  ruleVersion?: string;
  afterRules?: Checkpoint;
  retryAt?: number;
  returned: ReturnType<typeof createReturnedMail>;
  /** New mail found by a check that a change of settings or rules interrupted before the notifications. */
  unannounced?: MessageSummary[];
  /** New mail whose rules couldn't be applied, for example because the disk was full. The next check tries again. */
  unsorted?: MessageSummary[];
};
export type NewMailNotice = { title: string; body: string; message: MessageSummary };

type Dependencies = {
  /** The profile, including the rules that this computer applies. */
  readState(): Promise<ProfileDocument>;
  mail: NotificationMail;
  notify(notice: NewMailNotice): Promise<void>;
  reportRule?(ruleId: string, version: string, outcome: MailRuleOutcome): void;
  now?(): number;
};
type Watched = {
  account: MailAccount;
  rules: MailRule[];
  ruleVersion: string;
  hasNotices: boolean;
  preferences: NotificationPreferences;
};

/** Checks the inboxes for new mail, applies the rules and notifies about the rest. Each message is handled once. */
export function createNotificationPoll(dependencies: Dependencies) {
  const { readState, mail, notify, reportRule, now = Date.now } = dependencies;
  const states = new Map<string, MailboxPollState>();
  /** Checks of the same inbox run one after the other, so that no message is announced twice. */
  const turns = new Map<string, ReturnType<typeof createSerialQueue>>();

  async function check(watched: Watched, isCurrent: () => boolean): Promise<void> {
    const { account, rules, ruleVersion } = watched;
    const identity = mailboxKey(account);
    if (states.get(account.id)?.identity !== identity) states.delete(account.id);
    const { retryAt, delay: pause = INTERVAL_MS } = states.get(account.id) ?? {};
    const began = now();
    if (retryAt !== undefined && !isPauseOver(retryAt, pause, began)) return;
    // The outcome belongs to this version of the rules, so an interrupted check may report it too.
    const report = (ruleId: string, outcome: MailRuleOutcome) => reportRule?.(ruleId, ruleVersion, outcome);
    const tally = createRuleTally(report, now);
    try {
      // Each check handles only a few letters, so it is repeated until none are left.
      while ((await look(watched, identity, tally, isCurrent)) && isCurrent());
    } catch (error) {
      if (!isCurrent()) return;
      const state = states.get(account.id);
      const grown = Math.min(2 * (state?.delay || INTERVAL_MS), LONGEST_PAUSE_MS);
      // A refused password isn't sent again anyway, and a new one must work at once.
      const delay = refusalOf(error) === 'sign-in' ? 0 : grown;
      states.set(account.id, {
        notificationsEnabled: false,
        returned: createReturnedMail(),
        ...state,
        identity,
        delay,
        retryAt: began + delay,
      });
      const checkedAt = new Date(now()).toISOString();
      for (const { id } of rules) report(id, { succeeded: 0, failed: 0, error: mailError(error), checkedAt });
    }
  }

  /** Handles the next letters of an inbox. Returns whether more are waiting. */
  async function look(
    watched: Watched,
    identity: string,
    tally: RuleTally,
    isCurrent: () => boolean,
  ): Promise<boolean> {
    const { account, rules, ruleVersion } = watched;
    const before = states.get(account.id);
    const page = await mail.inboxNotificationPage(account, before?.position, {
      includeRead: rules.length > 0,
    });
    // Gmail reports only newly received letters, so none of them can be a returned one.
    const mayReturn = page.messages.length > 0 && !('historyId' in page.position);
    // If the local archive can't be read, the letters count as new.
    const back = mayReturn
      ? await mail.returnedLetters(account, page.messages).catch(() => undefined)
      : undefined;
    if (!isCurrent()) return false;
    const { afterNotifications, afterRules } = checkpoints(watched, before, page);
    const isBehind = hasMore(page) && !sameJson(page.position, before?.position);
    const overtaken = before?.unannounced ?? [];
    const returned = before?.returned ?? createReturnedMail();
    const state: MailboxPollState = {
      identity,
      position: page.position,
      isBehind,
      delay: INTERVAL_MS,
      notificationsEnabled: watched.hasNotices,
      afterNotifications,
      hasRules: rules.length > 0,
      ruleVersion,
      afterRules,
      returned,
    };
    // Stored before the rules run, so that no message of this page is handled twice.
    states.set(account.id, state);
    const unknown = mayReturn ? returned.newOnes(page.messages) : page.messages;
    const news = unknown.filter(({ uid }) => !back?.has(uid));
    const unseen = news.filter((message) => !message.read && isAfter(message, afterNotifications));
    const later = (messages: MessageSummary[]) => {
      const latest = states.get(account.id);
      if (latest?.identity === identity) latest.unannounced = [...(latest.unannounced ?? []), ...messages];
    };
    const unsorted = [
      ...(await mail.unmovedLetters(account, before?.unsorted ?? [])),
      ...news.filter((message) => isAfter(message, afterRules)),
    ];
    const { settled, failed } = await applyInboxRules({
      mail,
      account,
      rules,
      messages: unsorted.slice(0, MOST_SORTED),
      tally,
      onRefused(messages) {
        const kept = messages.filter((message) => unseen.includes(message));
        if (isCurrent()) void announce(kept, watched);
        else later(kept);
      },
    });
    state.unsorted = [...failed, ...unsorted.slice(MOST_SORTED)];
    const due = [...overtaken, ...unseen.filter(({ uid }) => !settled.has(uid))];
    if (isCurrent()) await announce(due, watched);
    else later(due);
    return isBehind && state.unsorted.length === 0;
  }

  async function announce(messages: MessageSummary[], { hasNotices, preferences }: Watched): Promise<void> {
    if (!hasNotices || isQuietNow(preferences, new Date(now()))) return;
    for (const message of messages) {
      // A failed notification must not stop mail or rules.
      await notify(noticeOf(message, preferences)).catch(() => {});
    }
  }

  /** Checks all inboxes, or only that of `accountId`. */
  return async function pollNewMail(isCurrent: () => boolean, accountId?: string): Promise<void> {
    const profile = await readState();
    const { accounts } = profile;
    const preferences = notificationPreferences(profile.notificationPreferences, accounts);
    const all = mailRules(profile.mailRules, accounts);
    const watched = accounts
      .map((account) => ({
        account,
        rules: all.filter((rule) => rule.enabled && rule.accountId === account.id),
        ruleVersion: mailRuleVersion(profile, account.id, all),
        hasNotices: preferences.accountIds.includes(account.id),
        preferences,
      }))
      .filter(({ rules, hasNotices }) => hasNotices || rules.length > 0);
    const ids = new Set(watched.map(({ account }) => account.id));
    for (const id of states.keys()) if (!ids.has(id)) states.delete(id);
    const asked = watched.filter(({ account }) => accountId === undefined || account.id === accountId);
    await Promise.all(
      asked.map((entry) => {
        const inTurn = turns.get(entry.account.id) ?? createSerialQueue();
        turns.set(entry.account.id, inTurn);
        return inTurn(() => check(entry, isCurrent));
      }),
    );
  };
}

/**
 * The positions after which messages count as new. Rules or notifications that were just switched on apply only to
 * later mail.
 */
function checkpoints(
  { ruleVersion }: Watched,
  before: MailboxPollState | undefined,
  page: InboxNotificationPage,
): { afterNotifications: Checkpoint; afterRules: Checkpoint } {
  const head: Checkpoint = page.head ?? page.position;
  // A server restored from a backup continues with lower UIDs.
  const kept = (checkpoint: Checkpoint | undefined, isKept: boolean) =>
    isKept && checkpoint?.uidValidity === head.uidValidity && checkpoint.uid <= head.uid ? checkpoint : head;
  return {
    afterNotifications: kept(before?.afterNotifications, before?.notificationsEnabled === true),
    // Letters that are still waiting arrived before the rules were changed.
    afterRules: kept(
      before?.afterRules,
      before?.ruleVersion === ruleVersion || (before?.isBehind === true && before.hasRules === true),
    ),
  };
}

/** Gmail's changes come in pages, other servers' in ranges of UIDs. */
function hasMore({ position, head }: InboxNotificationPage): boolean {
  return 'pageToken' in position || position.uid < (head ?? position).uid;
}

function noticeOf(message: MessageSummary, { showPreview }: NotificationPreferences): NewMailNotice {
  if (!showPreview) return { title: 'Новое письмо', body: 'Открыть входящее письмо', message };
  const { name, address } = message.from ?? {};
  return {
    title: notificationText(message.subject ?? '') || 'Новое письмо',
    // A name of invisible characters becomes empty, and then the address is shown.
    body: notificationText(name ?? '') || notificationText(address ?? ''),
    message,
  };
}

function isAfter(message: MessageSummary, checkpoint: Checkpoint): boolean {
  if (checkpoint.historyId === undefined) return message.uid > checkpoint.uid;
  const { historyId } = message as MessageSummary & { historyId?: unknown };
  // History ids are too large for a JavaScript number.
  const isNumber = typeof historyId === 'string' && /^\d{1,30}$/.test(historyId);
  return isNumber && BigInt(historyId) > BigInt(checkpoint.historyId);
}
