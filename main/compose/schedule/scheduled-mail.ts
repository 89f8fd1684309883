import type { OperationTable } from '../../../shared/bridge/operations.ts';
import { normalizeComposeDocument } from '../../../shared/compose/compose-document.ts';
import { composeDocumentHtml } from '../../../shared/compose/compose-html.ts';
import type { DraftContent } from '../../../shared/compose/draft.ts';
import type { ScheduledMailItem, ScheduledMailView } from '../../../shared/compose/scheduled-mail.ts';
import { untilAborted } from '../../../shared/until-aborted.ts';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import { mailError } from '../../kit/mail-error.ts';
import { type Refusal, refusalOf } from '../../kit/mail-refusal.ts';
import { isUnreached, UnreachedServer } from '../../kit/unreached-server.ts';
import { isPauseOver } from '../../kit/waiting/pause-over.ts';
import { waitAtMost } from '../../kit/waiting/wait-at-most.ts';
import { recipients } from '../../mail/smtp/recipients.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import { accountSenderDisplayName } from '../../settings/sender-names.ts';
import { unreadableFile } from '../drafts/draft-attachments.ts';
import { readDraftSignature } from '../drafts/draft-signature.ts';
import type { LetterTurns } from '../drafts/letter-turns.ts';
import type { LocalDrafts } from '../drafts/local-drafts.ts';
import { draftOf, dropDraft, scheduleOf, unschedule } from '../drafts/profile-drafts.ts';
import { letterOf, type StoredDraft, UNCONFIRMED_CODE, unconfirmedSending } from '../drafts/stored-draft.ts';
import { isStranded, stopTransfer } from './cloud-transfer.ts';

declare module '../../profile/profile-document.ts' {
  interface ProfileDocument {
    scheduledMail?: ScheduledMailItem[];
  }
}

const MAX_PENDING = 30;
const MAX_HISTORY = 20;
const MAX_AHEAD_MS = 366 * 24 * 60 * 60 * 1000;
const MAX_SUBJECT = 160;
const MAX_NOTE = 1_000;
/** How long all letters of a mailbox wait after its server could not be reached, or was busy. */
const MAILBOX_PAUSE_MS = 60_000;
/** How long a letter waits after the server has refused it or its sign-in. The refusal may last for days. */
const REFUSED_PAUSE_MS = 15 * 60_000;
/** The program ends after five seconds at the latest, and the profile still has to be saved then. */
const STOP_MS = 2_000;
/** The longest wait for the sync service before an overdue letter is sent after the start. */
const FIRST_ANSWER_MS = 30_000;

/**
 * Refusals by the sync service and by Gmail, for mailboxes that are connected for all devices. The letter has certainly
 * not left: after an answer that leaves a doubt, the sending fails with `UNCONFIRMED_CODE`.
 */
const SERVICE_REFUSALS: Readonly<Record<string, Refusal>> = {
  MAIL_CLOUD_RECONNECT: 'sign-in',
  MAIL_CLOUD_SESSION: 'sign-in',
  mail_gateway_busy: 'for now',
  // The next try gets a new access token.
  GMAIL_API_AUTH: 'for now',
  GMAIL_API_RATE: 'for now',
};

/** The last failed try of a letter. */
type Failure = {
  at: number;
  /** How long the letter waits, in milliseconds. */
  pause: number;
  /** Set if the other letters of this account wait, too, but only for `MAILBOX_PAUSE_MS`: the server may take them. */
  accountId?: string;
};

export type ScheduledMailDependencies = Pick<ProfileStore, 'load' | 'mutate'> & {
  localDrafts: Pick<LocalDrafts, 'send' | 'isSending'>;
  turns: LetterTurns;
  /** Called when the list of scheduled letters has changed. */
  changed(accountId: string): void;
  /** Resolves after the first answer of the sync service about its mailboxes, at once if nobody is signed in. */
  firstAnswer(): Promise<void>;
};
export type ScheduledMail = ReturnType<typeof createScheduledMail>;

/**
 * Keeps the schedule of this computer. Each letter is sent at most once: sending, moving and taking back take turns,
 * and after a crash the draft tells whether it may have been sent.
 */
export function createScheduledMail(dependencies: ScheduledMailDependencies) {
  const { load, mutate, localDrafts, turns, changed, firstAnswer } = dependencies;
  let running: Promise<void> | undefined;
  let answer: Promise<void> | undefined;
  const stopping = new AbortController();
  const failures = new Map<string, Failure>();
  /** The last status of each letter that the page was told. */
  const shownStatus = new Map<string, ScheduledMailView['status']>();

  function mustWait({ draftId, accountId }: ScheduledMailItem): boolean {
    const isHeldUp = ({ at }: Failure, pause: number) => !isPauseOver(at + pause, pause);
    const own = failures.get(draftId);
    if (own && isHeldUp(own, own.pause)) return true;
    return [...failures.values()].some(
      (failure) => failure.accountId === accountId && isHeldUp(failure, MAILBOX_PAUSE_MS),
    );
  }

  /**
   * Returns the first letter that is due, or whose move to the sync service has failed. Letters that have failed come
   * last, so that one that its server always refuses holds up no others.
   */
  function nextOf(profile: ProfileDocument): ScheduledMailItem | undefined {
    const isNext = (item: ScheduledMailItem) => (isDue(item) ? !mustWait(item) : isStranded(profile, item));
    const next = profile.scheduledMail?.filter(isNext) ?? [];
    const failedAt = ({ draftId }: ScheduledMailItem) => failures.get(draftId)?.at ?? 0;
    return next.sort(
      (one, other) => failedAt(one) - failedAt(other) || Date.parse(one.sendAt) - Date.parse(other.sendAt),
    )[0];
  }

  /** Sends the letter like the user would, and returns its new status. */
  async function send(profile: ProfileDocument, item: ScheduledMailItem) {
    const draft = draftOf(profile, item.draftId);
    // The program was closed or another person signed in during the sending. Only the user can find out the result.
    if (item.status === 'sending' || draft?.sending) {
      return ended('attention', 'Клиент закрылся во время отправки. Проверьте папку «Отправленные».');
    }
    if (!draft) return ended('attention', 'Черновик для отправки отсутствует.');
    const { id: draftId, attachments, mailSignature, updatedAt, ...content } = letterOf(draft);
    const { accountId, senderDisplayName } = item;
    try {
      const { warning, rejected = [] } = await localDrafts.send(
        { ...content, ...readDraftSignature(profile, mailSignature), draftId },
        { senderDisplayName, signal: stopping.signal },
      );
      const refused = rejected.length > 0 && `Почтовый сервер отклонил: ${rejected.join(', ')}.`;
      return { ...ended('sent', warning, refused), ...(refused && { hasRefusedRecipients: true as const }) };
    } catch (error) {
      const reason = mailError(error);
      // The Sent folder can't tell whether an unconfirmed letter has arrived. Its reason says who can.
      if (errorCode(error) === UNCONFIRMED_CODE) return ended('attention', reason);

      const at = Date.now();
      const refusal = refusalOf(error) ?? SERVICE_REFUSALS[errorCode(error) ?? ''];
      if (refusal === 'letter') {
        failures.set(draftId, { at, pause: REFUSED_PAUSE_MS });
        return ended('pending', reason);
      }
      if (refusal === 'sign-in') {
        failures.set(draftId, { at, pause: REFUSED_PAUSE_MS });
        const advice = 'Письмо уйдёт, когда вход в ящик будет обновлён.';
        return { ...ended('attention', reason, advice), refusedSignIn: true as const };
      }
      if (refusal === 'for now') {
        // Each try may upload the whole letter, and a limit may last for a day.
        const longer = 2 * (failures.get(draftId)?.pause ?? MAILBOX_PAUSE_MS / 2);
        failures.set(draftId, { at, pause: Math.min(longer, REFUSED_PAUSE_MS), accountId });
        return ended('pending', reason);
      }
      if (isUnreached(error)) {
        failures.set(draftId, { at, pause: MAILBOX_PAUSE_MS, accountId });
        return ended('pending', reason, 'Письмо уйдёт, когда появится связь.');
      }
      return ended('attention', reason, 'Проверьте папку «Отправленные» перед повторной отправкой.');
    }
  }

  async function lookAfter({ id }: { id: string }): Promise<void> {
    const profile = await load();
    const next = nextOf(profile);
    // The letter was moved or taken back during the wait.
    if (next?.draftId !== id) return;
    const { refusedSignIn: _, ...item } = next;
    if (item.cloudTransfer) stopTransfer(item);
    else Object.assign(item, await send(profile, next));
    await mutate((now) => {
      const items = (now.scheduledMail ?? []).map((entry) => (entry.draftId === id ? item : entry));
      const sent = items.filter(({ status }) => status === 'sent').slice(0, MAX_HISTORY);
      now.scheduledMail = [...items.filter(({ status }) => status !== 'sent'), ...sent];
    });
    if (item.note !== next.note) changed(item.accountId);
  }

  async function sendNext(): Promise<void> {
    if (!nextOf(await load())) return;
    // A profile from a backup may not know yet that the service has taken over the mailbox, and has sent the letter.
    answer ??= waitAtMost(FIRST_ANSWER_MS, firstAnswer());
    await answer;
    const next = nextOf(await load());
    if (next) await turns.take(next.draftId, lookAfter);
  }

  return {
    /** Sends the next due letter. Called every few seconds. */
    tick(): Promise<void> {
      running ??= sendNext().finally(() => {
        running = undefined;
      });
      return running;
    },
    /** Called when the network may be back, or an account has changed. */
    retryNow(): void {
      failures.clear();
    },
    /**
     * Resolves when no scheduled letter is being sent. A letter that still waits for its server is given up until the
     * next start, because a kill during the sending would leave it in doubt.
     */
    async stop(): Promise<void> {
      const giveUp = () => stopping.abort(new UnreachedServer('Сервер не успел ответить.'));
      const timer = setTimeout(giveUp, STOP_MS);
      await untilAborted(Promise.resolve(running), stopping.signal).catch(() => {});
      clearTimeout(timer);
    },

    operations: {
      async listScheduledMail() {
        const letters = publicSchedule(await load());
        for (const { draftId, status } of letters) shownStatus.set(draftId, status);
        return letters;
      },

      async scheduleDraft({ id, sendAt }) {
        const time = parseTime(sendAt);
        requireSendTime(time);
        const added = await mutate((profile) => {
          const draft = draftOf(profile, id);
          requireSendable(draft);
          if (scheduleOf(profile, id)) throw new UserError('Отправка этого черновика уже запланирована.');
          if (localDrafts.isSending(id)) throw new UserError('Этот черновик уже отправляется или отправлен.');
          const items = profile.scheduledMail ?? [];
          if (items.filter(({ status }) => status !== 'sent').length >= MAX_PENDING) {
            throw new UserError('Достигнут лимит запланированных писем.');
          }
          const senderDisplayName = sharedSenderName(profile, draft.accountId);
          const item: ScheduledMailItem = {
            ...scheduledItem(draft, new Date(time).toISOString()),
            ...(senderDisplayName !== undefined && { senderDisplayName }),
          };
          profile.scheduledMail = [item, ...items];
          return item;
        });
        failures.delete(id);
        shownStatus.set(id, added.status);
        return added;
      },

      async rescheduleScheduledMail({ draftId, sendAt, scheduleRevision }) {
        const time = parseTime(sendAt);
        const isRevision = scheduleRevision >= 1 && Number.isSafeInteger(scheduleRevision + 1);
        if (!Number.isFinite(time) || !isRevision) throw new UserError('Проверьте время отправки.');
        const target = new Date(time).toISOString();
        await mutate((profile) => {
          const item = scheduleOf(profile, draftId);
          const revision = item?.scheduleRevision ?? 1;
          // The same change is repeated after its answer was lost.
          if (item && revision === scheduleRevision + 1 && item.sendAt === target) return;
          if (item?.status !== 'pending' || item.cloudTransfer || revision !== scheduleRevision) {
            throw changedSchedule();
          }
          requireSendTime(time);
          if (item.sendAt === target) return;
          Object.assign(item, { sendAt: target, scheduleRevision: revision + 1 });
          delete item.note;
        });
        failures.delete(draftId);
      },
    } satisfies Partial<OperationTable>,

    /** Turns the letter into an ordinary draft again. */
    async cancelScheduledMail(id: string): Promise<void> {
      const item = scheduleOf(await load(), id);
      if (item?.cloudTransfer || !turns.isFree(id)) {
        const message = localDrafts.isSending(id)
          ? 'Письмо отправляется. Дождитесь результата.'
          : 'Письмо переносится в Velmora Sync. Дождитесь подтверждения.';
        throw new UserError(message);
      }
      // The user still sees it as waiting, but it was sent meanwhile, or may have been.
      if (item && item.status !== 'pending' && item.status !== shownStatus.get(id)) throw changedSchedule();
      const takeBack = () =>
        mutate((profile) => {
          // Usually the draft was removed after the sending.
          if (item?.status === 'sent') dropDraft(profile, id);
          unschedule(profile, id);
        });
      await turns.take(id, takeBack);
    },
  };
}

const ended = (status: ScheduledMailItem['status'], ...notes: (string | false | undefined)[]) => ({
  status,
  note: notes.filter(Boolean).join(' ').slice(0, MAX_NOTE),
});

/** Returns the entry of a draft for the schedule of this computer. */
export const scheduledItem = (
  { id, accountId, subject }: StoredDraft,
  sendAt: string,
): ScheduledMailItem => ({
  draftId: id,
  accountId,
  subject: (subject ?? '').slice(0, MAX_SUBJECT),
  sendAt,
  status: 'pending',
});

/** Earlier versions set "sending" before they sent a letter. */
const isDue = ({ status, refusedSignIn, cloudTransfer, sendAt }: ScheduledMailItem) =>
  (status === 'pending' || status === 'sending' || refusedSignIn) &&
  !cloudTransfer &&
  Date.parse(sendAt) <= Date.now();

/** For a profile that has lost its last change: a due letter may have been sent. */
export function doubtDueLetters({ scheduledMail = [] }: ProfileDocument): void {
  for (const item of scheduledMail) if (isDue(item)) item.status = 'sending';
}

export function publicSchedule(profile: ProfileDocument): ScheduledMailView[] {
  return (profile.scheduledMail ?? []).map(({ senderDisplayName, refusedSignIn, cloudTransfer, ...item }) => {
    const draft = draftOf(profile, item.draftId);
    return {
      ...item,
      ...(item.status === 'pending' && draft?.sending && { status: 'sending' }),
      scheduleRevision: item.scheduleRevision ?? 1,
      hasDraft: draft !== undefined,
      ...(cloudTransfer && {
        transferPending: true as const,
        note: 'Ожидает подтверждения переноса в Velmora Sync.',
      }),
    };
  });
}

/** Returns the sender name of a mailbox that is connected for all devices. It may change before the letter is sent. */
function sharedSenderName(profile: ProfileDocument, accountId: string): string | undefined {
  const account = profile.accounts.find(({ id }) => id === accountId);
  return account?.cloudConnection && (accountSenderDisplayName(profile, accountId) ?? account.displayName);
}

/** Checks the letter when it is scheduled, because at its time no user may be there to correct it. */
export function requireSendable(
  draft: (Omit<DraftContent, 'mailSignature'> & Pick<StoredDraft, 'attachments' | 'sending'>) | undefined,
): asserts draft {
  if (!draft?.to?.trim()) throw new UserError('Сохраните черновик и укажите получателя.');
  const body = normalizeComposeDocument(draft.bodyDocument);
  if (body) composeDocumentHtml(body);
  if (draft.attachments?.some(({ isLost }) => isLost)) throw unreadableFile();
  for (const field of ['to', 'cc', 'bcc'] as const) recipients(draft[field], field);
  if (draft.sending) throw unconfirmedSending();
}

function requireSendTime(time: number): void {
  if (!(time > Date.now() && time <= Date.now() + MAX_AHEAD_MS)) {
    throw new UserError('Укажите время отправки в течение ближайшего года.');
  }
}

export const changedSchedule = () =>
  new UserError('Запланированное письмо изменилось. Обновите список.', { code: 'draft_conflict' });
const parseTime = (value: unknown) => (typeof value === 'string' ? Date.parse(value) : Number.NaN);
