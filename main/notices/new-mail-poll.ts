import type { MailAccount } from '../../shared/accounts/account.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';
import {
  isQuietTime,
  type NotificationPreferences,
  notificationPreferences,
} from '../../shared/notices/notification-preferences.ts';
import { type MailRule, type MailRuleOutcome, mailRules } from '../../shared/rules/mail-rule.ts';
import { isPauseOver } from '../kit/pause-over.ts';
import { createSerialQueue } from '../kit/serial-queue.ts';
import type { InboxNotificationPage, InboxPosition, MailProvider } from '../mail/mail-provider.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { applyInboxRules } from '../rules/inbox-rules.ts';
import { mailRuleVersion } from '../rules/stored-mail-rules.ts';
import { notificationText } from './notification-text.ts';

const INTERVAL_MS = 60_000;
const LONGEST_PAUSE_MS = 300_000;

/** Gmail numbers its changes instead of its messages. */
type Checkpoint = InboxPosition & { historyId?: string };
type MailboxPollState = {
  identity: string;
  position?: InboxPosition;
  delay: number;
  notificationsEnabled: boolean;
  afterNotifications?: Checkpoint;
  ruleVersion?: string;
  afterRules?: Checkpoint;
  retryAt?: number;
  /** New mail of a look that was overtaken, by a change of the settings or the rules, before it could be announced. */
  unannounced?: MessageSummary[];
};
export type NewMailNotice = { title: string; body: string; message: MessageSummary };

type Dependencies = {
  /** The profile with the rules that this computer applies itself. */
  readState(): Promise<ProfileDocument>;
  mail: Pick<MailProvider, 'inboxNotificationPage' | 'batchMessages'>;
  notify(notice: NewMailNotice): Promise<void>;
  reportRule?(ruleId: string, version: string, outcome: MailRuleOutcome): void;
  now?(): number;
  mailError?(error: unknown): string;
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
  const { mailError = plainError } = dependencies;
  const states = new Map<string, MailboxPollState>();
  /** Each inbox is looked at once at a time, so that no message is announced twice. */
  const turns = new Map<string, ReturnType<typeof createSerialQueue>>();

  async function check(watched: Watched, isCurrent: () => boolean): Promise<void> {
    const { account, rules, ruleVersion } = watched;
    const identity = identityOf(account);
    const saved = states.get(account.id);
    let state = saved?.identity === identity ? saved : undefined;
    const began = now();
    if (state?.retryAt !== undefined && !isPauseOver(state.retryAt, state.delay, began)) return;
    // It counts only for this version of the rules, so a look that was overtaken may tell it, too.
    const report = (ruleId: string, outcome: MailRuleOutcome) => reportRule?.(ruleId, ruleVersion, outcome);
    try {
      const includeRead = rules.length > 0;
      const page = await mail.inboxNotificationPage(account, state?.position, { includeRead });
      if (!isCurrent()) return;
      const { afterNotifications, afterRules } = checkpoints(watched, state, page);
      const overtaken = state?.unannounced ?? [];
      state = {
        identity,
        position: page.position,
        delay: INTERVAL_MS,
        notificationsEnabled: watched.hasNotices,
        afterNotifications,
        ruleVersion,
        afterRules,
      };
      // Written before the rules run: no message of this page is given to them or announced a second time.
      states.set(account.id, state);
      const messages = page.messages.filter((message) => isAfter(message, afterRules));
      const settled = await applyInboxRules({
        mail,
        account,
        rules,
        messages,
        reportRule: report,
        now,
        mailError,
      });
      const unseen = page.messages.filter(
        (message) => !message.read && isAfter(message, afterNotifications) && !settled.has(message.uid),
      );
      if (isCurrent()) await announce([...overtaken, ...unseen], watched);
      else state.unannounced = [...overtaken, ...unseen];
    } catch (error) {
      if (!isCurrent()) return;
      const delay = Math.min(2 * (state?.delay ?? INTERVAL_MS), LONGEST_PAUSE_MS);
      states.set(account.id, {
        notificationsEnabled: false,
        ...state,
        identity,
        delay,
        retryAt: began + delay,
      });
      const checkedAt = new Date(now()).toISOString();
      for (const { id } of rules) report(id, { succeeded: 0, failed: 0, error: mailError(error), checkedAt });
    }
  }

  async function announce(messages: MessageSummary[], { hasNotices, preferences }: Watched): Promise<void> {
    if (!hasNotices || isQuietTime(preferences, new Date(now()))) return;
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
    afterRules: kept(before?.afterRules, before?.ruleVersion === ruleVersion),
  };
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

/** Another server, login or way to sign in is another mailbox. */
function identityOf({ provider, username, imap, cloudConnection }: MailAccount): string {
  const { id, methodEpoch } = cloudConnection ?? {};
  return JSON.stringify([provider, username, imap?.host, imap?.port, id, methodEpoch]);
}

function isAfter(message: MessageSummary, checkpoint: Checkpoint): boolean {
  if (checkpoint.historyId === undefined) return message.uid > checkpoint.uid;
  const { historyId } = message as MessageSummary & { historyId?: unknown };
  // These numbers are longer than a number can hold exactly.
  const isNumber = typeof historyId === 'string' && /^\d{1,30}$/.test(historyId);
  return isNumber && BigInt(historyId) > BigInt(checkpoint.historyId);
}

const plainError = (error: unknown) =>
  (error instanceof Error && error.message) || 'Не удалось обработать письмо.';
