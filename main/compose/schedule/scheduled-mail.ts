import { isDeepStrictEqual } from 'node:util';
import type { OperationTable } from '../../../shared/bridge/operations.ts';
import { normalizeComposeDocument } from '../../../shared/compose/compose-document.ts';
import { composeDocumentHtml } from '../../../shared/compose/compose-html.ts';
import type { DeliveryResult, SendMessageInput } from '../../../shared/compose/draft.ts';
import type { ScheduledMailItem, ScheduledMailView } from '../../../shared/compose/scheduled-mail.ts';
import { UserError } from '../../../shared/user-error.ts';
import { isPauseOver } from '../../kit/pause-over.ts';
import { isUnreached, UnreachedServer } from '../../kit/unreached-server.ts';
import { recipients } from '../../mail/smtp/recipients.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import { unreadableFile } from '../drafts/attachment-rules.ts';
import {
  dropDraft,
  letterOf,
  makeOwnLetter,
  type StoredDraft,
  unconfirmedSending,
} from '../drafts/stored-draft.ts';
import { isStranded, stopTransfer } from '../shared/travelling-letter.ts';

declare module '../../profile/profile-document.ts' {
  interface ProfileDocument {
    scheduledMail?: ScheduledMailItem[];
  }
}

const maxPending = 30;
const maxHistory = 20;
const MAX_AHEAD_MS = 366 * 24 * 60 * 60 * 1000;
const MAX_REVISION = Number.MAX_SAFE_INTEGER - 1;
const MAX_SUBJECT = 160;
const MAX_NOTE = 1_000;
/** Between two tries to reach a server. */
const PAUSE_MS = 60_000;
/** The program waits no longer than five seconds for all that is to be stored. */
const STOP_MS = 2_000;

type Dependencies = ProfileStore & {
  /** Sends a draft that is scheduled, as the user would have sent it. */
  send(
    input: SendMessageInput,
    options: { senderDisplayName?: string | undefined; signal: AbortSignal },
  ): Promise<DeliveryResult>;
  /** The name that a mailbox of all devices is sent under; it may change until the letter leaves. */
  senderDisplayName(profile: ProfileDocument, accountId: string): string | undefined;
  /** The user's own sending of the draft is under way, or has ended and left the draft behind. */
  isSending(draftId: string): boolean;
  describeError(error: unknown): string;
  /** The user has to look after this letter: it didn't leave, or nobody knows whether it did. */
  onTrouble(letter: ScheduledMailItem): void;
  /** The schedule shows something else than before. */
  changed(accountId: string): void;
  now?(): number;
};
export type ScheduledMail = ReturnType<typeof createScheduledMail>;
type Claimed = { item: ScheduledMailItem; draft: StoredDraft };

/** Letters that wait for their time on this computer. Each leaves once at most, whatever happens meanwhile. */
export function createScheduledMail(dependencies: Dependencies) {
  const { load, mutate, send, senderDisplayName, isSending, describeError, now = Date.now } = dependencies;
  const { onTrouble, changed } = dependencies;
  let running: Promise<void> | undefined;
  const stopping = new AbortController();
  /** Accounts whose server could not be reached, and when it is tried again. */
  const resting = new Map<string, number>();
  /** Letters whose trouble the user has been told, or found at the start. */
  let known: Set<string> | undefined;
  /** The letters as the last list has shown them. */
  let shown: ScheduledMailView[] = [];

  function requireSendTime(time: number): void {
    if (!(time > now() && time <= now() + MAX_AHEAD_MS)) {
      throw new UserError('Укажите время отправки в течение ближайшего года.');
    }
  }

  /**
   * What is still being sent before a tick begins was interrupted: the program ended, a write failed, or another
   * person was signed in meanwhile. It may have left, and only the user can find out. So it is with what has got stuck on
   * its way to the sync service.
   */
  async function recover(): Promise<void> {
    const before = await load();
    const isLeft = (item: ScheduledMailItem) => item.status === 'sending' || isStranded(before, item, now());
    if (!before.scheduledMail?.some(isLeft)) return;
    await mutate((profile) => {
      for (const item of profile.scheduledMail ?? []) {
        if (isStranded(profile, item, now())) stopTransfer(item);
        if (item.status !== 'sending') continue;
        item.status = 'attention';
        item.note = 'Клиент закрылся во время отправки. Проверьте папку «Отправленные».';
      }
    });
  }

  /** Whoever gave up on a letter, here or on its way to the sync service. */
  async function tellOfTrouble(): Promise<void> {
    const inTrouble = ((await load()).scheduledMail ?? []).filter(({ status }) => status === 'attention');
    const told = known;
    known = new Set(inTrouble.map(({ draftId }) => draftId));
    for (const item of inTrouble) {
      if (told?.has(item.draftId) !== false) continue;
      changed(item.accountId);
      onTrouble(item);
    }
  }

  const isResting = ({ accountId }: ScheduledMailItem) => {
    const end = resting.get(accountId);
    return end !== undefined && !isPauseOver(end, PAUSE_MS, now());
  };

  async function claimNext(): Promise<Claimed | undefined> {
    const [next] = ((await load()).scheduledMail ?? [])
      .filter((item) => item.status === 'pending' && !item.cloudTransfer && Date.parse(item.sendAt) <= now())
      .filter((item) => !isResting(item))
      .sort((one, other) => Date.parse(one.sendAt) - Date.parse(other.sendAt));
    if (!next) return undefined;
    return mutate((profile) => {
      const item = itemOf(profile, next.draftId);
      if (!item || !isDeepStrictEqual(item, next)) return undefined;
      const draft = profile.drafts?.find(({ id }) => id === item.draftId);
      if (!draft) {
        item.status = 'attention';
        item.note = 'Черновик для отправки отсутствует.';
        return undefined;
      }
      item.status = 'sending';
      return structuredClone({ item, draft });
    });
  }

  async function settle(
    { draftId, accountId, note: former }: ScheduledMailItem,
    status: 'pending' | 'sent' | 'attention',
    text: string,
  ): Promise<void> {
    const note = text.slice(0, MAX_NOTE);
    await mutate((profile) => {
      const item = itemOf(profile, draftId);
      if (item?.status !== 'sending') return;
      item.status = status;
      item.note = note;
      const items = profile.scheduledMail ?? [];
      const sent = items.filter((entry) => entry.status === 'sent').slice(0, maxHistory);
      profile.scheduledMail = [...items.filter((entry) => entry.status !== 'sent'), ...sent];
    });
    if (status === 'sent' || (status === 'pending' && note !== former)) changed(accountId);
  }

  async function sendNext(): Promise<void> {
    if (!known) await tellOfTrouble();
    await recover();
    const claimed = await claimNext();
    if (!claimed) return;
    const { item, draft } = claimed;
    const attachmentIds = (draft.attachments ?? []).map(({ id }) => id);
    let result: DeliveryResult;
    try {
      // The composer takes the signature from the draft itself.
      const { id: draftId, attachments, mailSignature, updatedAt, ...content } = letterOf(draft);
      const input: SendMessageInput = { ...content, draftId, attachmentIds };
      result = await send(input, { senderDisplayName: item.senderDisplayName, signal: stopping.signal });
    } catch (error) {
      if (isUnreached(error)) {
        resting.set(item.accountId, now() + PAUSE_MS);
        await settle(item, 'pending', `${describeError(error)} Письмо уйдёт, когда появится связь.`);
        return;
      }
      const advice = 'Проверьте папку «Отправленные» перед повторной отправкой.';
      await settle(item, 'attention', `${describeError(error)} ${advice}`);
      return;
    }
    await settle(item, 'sent', deliveryNote(result));
  }

  return {
    /** Sends the next letter that is due. Called every few seconds. */
    async tick(): Promise<void> {
      if (running) return;
      running = sendNext().finally(() => {
        running = undefined;
      });
      await running.finally(tellOfTrouble);
    },
    /** The line may be back. */
    retryNow: () => resting.clear(),
    /**
     * Settles when no letter is being taken from the schedule, sent or noted as sent any more. One that still looks for its
     * server waits for the next start: killed in the middle, it would be in doubt.
     */
    async stop(): Promise<void> {
      const timer = setTimeout(
        () => stopping.abort(new UnreachedServer('Сервер не успел ответить.')),
        STOP_MS,
      );
      await running?.catch(() => {});
      clearTimeout(timer);
    },

    operations: {
      async listScheduledMail() {
        shown = publicSchedule(await load());
        return shown;
      },

      async scheduleDraft({ id, sendAt, isRepeated }) {
        const time = parseTime(sendAt);
        requireSendTime(time);
        return mutate((profile) => {
          const draft = profile.drafts?.find((entry) => entry.id === id);
          if (!draft?.to?.trim()) throw new UserError('Сохраните черновик и укажите получателя.');
          if (itemOf(profile, id)) throw new UserError('Отправка этого черновика уже запланирована.');
          if (isSending(id)) throw new UserError('Этот черновик уже отправляется или отправлен.');
          const items = profile.scheduledMail ?? [];
          if (items.filter(({ status }) => status !== 'sent').length >= maxPending) {
            throw new UserError('Достигнут лимит запланированных писем.');
          }
          // What can't be sent is refused now, while the user can still mend it.
          const body = normalizeComposeDocument(draft.bodyDocument);
          if (body) composeDocumentHtml(body);
          const lost = draft.attachments?.find(({ isLost }) => isLost);
          if (lost) throw unreadableFile(lost.filename);
          for (const field of ['to', 'cc', 'bcc'] as const) recipients(draft[field], field);
          // At its time nobody may be there to be asked.
          if (draft.sendingSince !== undefined && !isRepeated) throw unconfirmedSending();
          if (isRepeated) makeOwnLetter(profile, draft);
          const sender = senderDisplayName(profile, draft.accountId);
          const item: ScheduledMailItem = {
            ...scheduledItem(draft, new Date(time).toISOString()),
            ...(sender !== undefined && { senderDisplayName: sender }),
          };
          profile.scheduledMail = [item, ...items];
          return item;
        });
      },

      async rescheduleScheduledMail({ draftId, sendAt, scheduleRevision }) {
        const time = parseTime(sendAt);
        const isRevision =
          Number.isSafeInteger(scheduleRevision) && scheduleRevision >= 1 && scheduleRevision <= MAX_REVISION;
        if (!Number.isFinite(time) || !isRevision) throw new UserError('Проверьте время отправки.');
        const target = new Date(time).toISOString();
        await mutate((profile) => {
          const item = itemOf(profile, draftId);
          const revision = item?.scheduleRevision ?? 1;
          // The same change once more, after its answer was lost.
          if (item && revision === scheduleRevision + 1 && item.sendAt === target) return;
          if (item?.status !== 'pending' || item.cloudTransfer || revision !== scheduleRevision) {
            throw changedSchedule();
          }
          requireSendTime(time);
          if (item.sendAt === target) return;
          Object.assign(item, { sendAt: target, scheduleRevision: revision + 1 });
          delete item.note;
        });
      },
    } satisfies Partial<OperationTable>,

    /** Makes the letter a draft again. */
    async cancelScheduledMail(id: string): Promise<void> {
      await mutate((profile) => {
        const item = itemOf(profile, id);
        if (item?.status === 'sending') throw new UserError('Письмо отправляется. Дождитесь результата.');
        if (item?.cloudTransfer) {
          throw new UserError('Письмо переносится в Velmora Sync. Дождитесь подтверждения.');
        }
        // Who saw it wait must not think that it was taken back: it has left since, or perhaps has.
        const isSeen = shown.some(({ draftId, status }) => draftId === id && status === item?.status);
        if (item && item.status !== 'pending' && !isSeen) throw changedSchedule();
        // Normally it went with its sending.
        if (item?.status === 'sent') dropDraft(profile, id);
        profile.scheduledMail = (profile.scheduledMail ?? []).filter((entry) => entry !== item);
      });
    },
  };
}

/** The draft in the schedule of this computer. */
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

/** For a profile whose last change is lost, which may have been that a letter is being sent. */
export function doubtDueLetters({ scheduledMail = [] }: ProfileDocument): void {
  for (const item of scheduledMail) {
    const isDue = Date.parse(item.sendAt) <= Date.now();
    if (item.status === 'pending' && !item.cloudTransfer && isDue) item.status = 'sending';
  }
}

export function publicSchedule(profile: ProfileDocument): ScheduledMailView[] {
  return (profile.scheduledMail ?? []).map(({ senderDisplayName, cloudTransfer, ...item }) => ({
    ...item,
    scheduleRevision: item.scheduleRevision ?? 1,
    hasDraft: profile.drafts?.some(({ id }) => id === item.draftId) ?? false,
    ...(cloudTransfer && {
      transferPending: true as const,
      note: 'Ожидает подтверждения переноса в Velmora Sync.',
    }),
  }));
}

export const changedSchedule = () =>
  new UserError('Запланированное письмо изменилось. Обновите список.', { code: 'draft_conflict' });
const itemOf = (profile: ProfileDocument, draftId: string) =>
  profile.scheduledMail?.find((item) => item.draftId === draftId);
const parseTime = (value: unknown) => (typeof value === 'string' ? Date.parse(value) : Number.NaN);

function deliveryNote({ warning, rejected = [] }: DeliveryResult): string {
  const refused = rejected.length > 0 ? `Почтовый сервер отклонил: ${rejected.join(', ')}.` : '';
  return [warning, refused].filter(Boolean).join(' ');
}
