import { isDeepStrictEqual } from 'node:util';
import type { MailAccount } from '../../shared/accounts/account.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';
import {
  type NotificationPreferences,
  notificationPreferences,
} from '../../shared/notices/notification-preferences.ts';
import { type MailRule, type MailRuleOutcome, mailRules } from '../../shared/rules/mail-rule.ts';
import { mailboxKey } from '../accounts/mailbox-identity.ts';
import { mailError } from '../kit/mail-error.ts';
import { isPauseOver } from '../kit/pause-over.ts';
import { createSerialQueue } from '../kit/serial-queue.ts';
import type { InboxNotificationPage, InboxPosition } from '../mail/mail-provider.ts';
import type { NotificationMail } from '../mailbox/mailbox.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { applyInboxRules, createRuleTally, type RuleTally } from '../rules/inbox-rules.ts';
import { mailRuleVersion } from '../rules/stored-mail-rules.ts';
import { notificationText } from './notification-text.ts';
import { isQuietNow } from './quiet-now.ts';
import { createReturnedMail } from './returned-mail.ts';

const INTERVAL_MS = 60_000;
const LONGEST_PAUSE_MS = 300_000;

/** Gmail numbers its changes instead of its messages. */
type Checkpoint = InboxPosition & { historyId?: string };
type MailboxPollState = {
  identity: string;
  position?: InboxPosition;
  /** More letters had come than the last look took. */
  isBehind?: boolean;
  delay: number;
  notificationsEnabled: boolean;
  afterNotifications?: Checkpoint;
  hasRules?: boolean;
  ruleVersion?: string;
  afterRules?: Checkpoint;
  retryAt?: number;
  returned: ReturnType<typeof createReturnedMail>;
  /** New mail of a look that was overtaken, by a change of the settings or the rules, before it could be announced. */
  unannounced?: MessageSummary[];
};
export type NewMailNotice = { title: string; body: string; message: MessageSummary };

type Dependencies = {
  /** The profile with the rules that this computer applies itself. */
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

/** Looks for new mail in the inboxes, gives it to the rules and announces what is left. Each message once. */
export function createNotificationPoll(dependencies: Dependencies) {
  const { readState, mail, notify, reportRule, now = Date.now } = dependencies;
  const states = new Map<string, MailboxPollState>();
  /** Each inbox is looked at once at a time, so that no message is announced twice. */
  const turns = new Map<string, ReturnType<typeof createSerialQueue>>();

  async function check(watched: Watched, isCurrent: () => boolean): Promise<void> {
    const { account, rules, ruleVersion } = watched;
    const identity = mailboxKey(account);
    if (states.get(account.id)?.identity !== identity) states.delete(account.id);
    const { retryAt, delay: pause = INTERVAL_MS, returned } = states.get(account.id) ?? {};
    const began = now();
    if (retryAt !== undefined && !isPauseOver(retryAt, pause, began)) {
      // What is moved meanwhile may be forgotten when the pause ends.
      returned?.noteBrought(await mail.broughtToInbox(account));
      return;
    }
    // It counts only for this version of the rules, so a look that was overtaken may tell it, too.
    const report = (ruleId: string, outcome: MailRuleOutcome) => reportRule?.(ruleId, ruleVersion, outcome);
    const tally = createRuleTally(report, now);
    try {
      // Of much new mail each look takes only a few letters.
      while ((await look(watched, identity, tally, isCurrent)) && isCurrent());
    } catch (error) {
      if (!isCurrent()) return;
      const state = states.get(account.id);
      const delay = Math.min(2 * (state?.delay ?? INTERVAL_MS), LONGEST_PAUSE_MS);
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

  /** Takes the next letters of an inbox. Answers whether more are waiting. */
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
    // Gmail tells only of letters that have come in from outside.
    const mayReturn = page.messages.length > 0 && !('historyId' in page.position);
    const brought = mayReturn ? await mail.broughtToInbox(account) : [];
    // Without the local archive they count as new.
    const back = mayReturn
      ? await mail.returnedLetters(account, page.messages).catch(() => undefined)
      : undefined;
    if (!isCurrent()) return false;
    const { afterNotifications, afterRules } = checkpoints(watched, before, page);
    const isBehind = hasMore(page) && !isDeepStrictEqual(page.position, before?.position);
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
    // Written before the rules run: no message of this page is given to them or announced a second time.
    states.set(account.id, state);
    returned.noteBrought(brought);
    const unknown = mayReturn ? returned.newOnes(page.messages) : page.messages;
    const news = unknown.filter(({ uid }) => !back?.has(uid));
    const unseen = news.filter((message) => !message.read && isAfter(message, afterNotifications));
    const later = (messages: MessageSummary[]) => {
      const latest = states.get(account.id);
      if (latest?.identity === identity) latest.unannounced = [...(latest.unannounced ?? []), ...messages];
    };
    const settled = await applyInboxRules({
      mail,
      account,
      rules,
      messages: news.filter((message) => isAfter(message, afterRules)),
      tally,
      onRefused(messages) {
        const kept = messages.filter((message) => unseen.includes(message));
        if (isCurrent()) void announce(kept, watched);
        else later(kept);
      },
    });
    const due = [...overtaken, ...unseen.filter(({ uid }) => !settled.has(uid))];
    if (isCurrent()) await announce(due, watched);
    else later(due);
    return isBehind;
  }

  async function announce(messages: MessageSummary[], { hasNotices, preferences }: Watched): Promise<void> {
    if (!hasNotices || isQuietNow(preferences, new Date(now()))) return;
    for (const message of messages) {
      // Mail and rules don't depend on what the desktop can show.
      await notify(noticeOf(message, preferences)).catch(() => {});
    }
  }

  /** Looks at all inboxes, or only at that of one account. */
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

/** From where on messages count as new. What was switched on just now acts on mail that is still to come. */
function checkpoints(
  { ruleVersion }: Watched,
  before: MailboxPollState | undefined,
  page: InboxNotificationPage,
): { afterNotifications: Checkpoint; afterRules: Checkpoint } {
  const head: Checkpoint = page.head ?? page.position;
  const kept = (checkpoint: Checkpoint | undefined, isKept: boolean) =>
    isKept && checkpoint?.uidValidity === head.uidValidity ? checkpoint : head;
  return {
    afterNotifications: kept(before?.afterNotifications, before?.notificationsEnabled === true),
    // Letters that still wait for their turn had come before the rules were changed.
    afterRules: kept(
      before?.afterRules,
      before?.ruleVersion === ruleVersion || (before?.isBehind === true && before.hasRules === true),
    ),
  };
}

/** Gmail gives its changes in pages, others a stretch of their UIDs. */
function hasMore({ position, head }: InboxNotificationPage): boolean {
  return 'pageToken' in position || position.uid < (head ?? position).uid;
}

function noticeOf(message: MessageSummary, { showPreview }: NotificationPreferences): NewMailNotice {
  if (!showPreview) return { title: 'Новое письмо', body: 'Открыть входящее письмо', message };
  const { name, address } = message.from ?? {};
  return {
    title: notificationText(message.subject ?? '') || 'Новое письмо',
    // Of a name made of invisible marks nothing is left.
    body: notificationText(name ?? '') || notificationText(address ?? ''),
    message,
  };
}

function isAfter(message: MessageSummary, checkpoint: Checkpoint): boolean {
  if (checkpoint.historyId === undefined) return message.uid > checkpoint.uid;
  const { historyId } = message as MessageSummary & { historyId?: unknown };
  // These numbers are longer than a number can hold exactly.
  const isNumber = typeof historyId === 'string' && /^\d{1,30}$/.test(historyId);
  return isNumber && BigInt(historyId) > BigInt(checkpoint.historyId);
}
