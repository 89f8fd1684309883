/*
 * Turns stored drafts into sealed requests to the service and opens the records that come back.
 * Lists, single reads and the answers to writes pass through one opening step, which also notes
 * the files each draft names. Saving uploads files first, then writes a manifest bound to the next
 * revision. Sending and scheduling need the letter in the clear, so they read its files back and
 * build a delivery body. When a save, schedule or send fails without a plain refusal, the service
 * is asked what it holds now before the error is passed on.
 */
import { randomUUID } from 'node:crypto';
import type { DeliveryResult, DraftAttachmentRef } from '../../../shared/compose/draft.ts';
import { MAX_ATTACHMENT_BYTES, MAX_ATTACHMENTS } from '../../../shared/compose/draft.ts';
import { normalizeSenderDisplayName } from '../../../shared/compose/sender-display-name.ts';
import { isRecord, type JsonRecord } from '../../../shared/records.ts';
import { UserError } from '../../../shared/user-error.ts';
import { withContents } from '../sending/letter-attachments.ts';
import { deliveryBody } from './delivery-message.ts';
import { createDraftEnvelope, isDraftRecord, writingOf } from './draft-envelope.ts';
import { createDraftFiles, type DraftAttachmentFile } from './draft-files.ts';
import type { AskDrafts } from './draft-transport.ts';
import {
  receiptNotes,
  type SharedDraftManifest,
  type SharedDraftRecord,
  type SharedDraftSchedule,
} from './shared-draft.ts';
import { isRefusal, SharedDraftError } from './shared-draft-error.ts';

/** Of one list. */
const MAX_PAGES = 200;

type Dependencies = {
  userId: string;
  vaultKey: string;
  ask: AskDrafts;
  /** The name that a mailbox is sent under, and which way to sign in to it this computer knows of. */
  sender(
    connectionId: string,
  ): Promise<{ displayName?: string | undefined; methodEpoch?: number | undefined }>;
};

export type SaveInput = Pick<SharedDraftRecord, 'id' | 'connectionId'> & {
  /** The revision that the content was written on; 0 for a new draft. */
  baseRevision: number;
  content: SharedDraftManifest;
  /** Files that the service doesn't have yet. */
  files?: readonly DraftAttachmentFile[];
  /** The draft is being moved here from the drafts of this computer. */
  isMigration?: boolean;
  /** Called before anything can be stored: whoever is interrupted later finds his own writing again. */
  onSealed?: ((writing: string) => Promise<void>) | undefined;
};
/** The name that a letter was scheduled under. */
type ScheduledSender = { displayName?: string | undefined };
type ScheduleChange = { baseRevision: number; operationId: string; scheduleRevision?: number | undefined };
type ScheduledDraft = { draft: SharedDraftRecord; schedule: SharedDraftSchedule };
export type DraftClient = ReturnType<typeof createDraftClient>;

/** Speaks to the service that keeps drafts for all devices, and shows it nothing but sealed bytes until a letter leaves. */
export function createDraftClient(dependencies: Dependencies) {
  const { userId, vaultKey, ask, sender } = dependencies;
  const envelope = createDraftEnvelope(userId, vaultKey);
  const files = createDraftFiles(ask, envelope);
  /** Every file that a draft has named, also after another device has taken it out. */
  const namedFiles = new Map<string, DraftAttachmentRef & { draftId: string }>();

  // An answer that is no object becomes an empty one, so callers can take fields out of it without
  // a check. A missing field is then undefined and is dealt with where it is used.
  const askRecord = async (...question: Parameters<AskDrafts>): Promise<JsonRecord> => {
    const answer = await ask(...question);
    return isRecord(answer) ? answer : {};
  };
  const pathOf = (id: string) => `/${encodeURIComponent(id)}`;

  // Records become drafts only here, so that the files they name are noted too. Entries are
  // overwritten by id but not removed, which keeps a file findable after its draft has dropped it.
  async function openDraft(record: unknown): Promise<SharedDraftRecord> {
    const draft = await envelope.openDraft(record);
    for (const file of draft.content?.attachments ?? []) {
      namedFiles.set(file.id, { ...file, draftId: draft.id });
    }
    return draft;
  }

  // Leaves the record sealed: saving compares its ciphertext with the one just written, which an
  // opened draft could not show.
  async function getSealed(id: string): Promise<unknown> {
    return (await askRecord('GET', pathOf(id))).draft;
  }
  const get = async (id: string) => openDraft(await getSealed(id));

  /** Every page of a list, one after the other. A service that comes back to one has no more. */
  async function* pages(path: string, nextPath: string): AsyncGenerator<JsonRecord> {
    // Ends the list at a repeated cursor, which would otherwise go round in circles. Each new
    // cursor adds one entry, so 200 of them allow at most 201 requests, the first included; what
    // has come by then is the result.
    const seen = new Set<string>();
    let reply = await askRecord('GET', path);
    yield reply;
    while (reply.nextCursor && seen.size < MAX_PAGES) {
      const cursor = String(reply.nextCursor);
      if (seen.has(cursor)) return;
      seen.add(cursor);
      reply = await askRecord('GET', `${nextPath}?cursor=${encodeURIComponent(cursor)}`);
      yield reply;
    }
  }

  /** One draft that was sealed with another key hides no other. When none can be opened, the key here is wrong. */
  async function openAll(records: readonly unknown[]): Promise<SharedDraftRecord[]> {
    const failures: unknown[] = [];
    const drafts: SharedDraftRecord[] = [];
    for (const record of records) {
      try {
        drafts.push(await openDraft(record));
      } catch (error) {
        failures.push(error);
        // The ciphertext is dropped and the remaining fields are checked by themselves. If they
        // still form a record, the draft stays in the list, marked as unreadable and without
        // content; if not, it is left out.
        const { ciphertext, ...rest } = isRecord(record) ? record : {};
        if (isDraftRecord(rest)) drafts.push({ ...rest, isUnreadable: true });
      }
    }
    // Of three records with two failures, the list is still returned. With three failures the
    // first error is thrown. An empty list has no failures and is returned as it is.
    if (failures.length > 0 && failures.length === records.length) throw failures[0];
    return drafts;
  }

  async function listSchedules() {
    const schedules: SharedDraftSchedule[] = [];
    let last: JsonRecord = {};
    for await (const page of pages('/schedule', '/schedule')) {
      // The two flags below are read from the last page received, while the schedules are gathered
      // from all pages.
      last = page;
      schedules.push(...listOf(page.schedules).filter(isSchedule));
    }
    return {
      schedules,
      schedulingEnabled: last.enabled === true,
      managedImapScheduling: last.managedImapScheduling === true,
    };
  }

  /** The letter in the clear, which the service needs to send it. */
  async function handOver(
    draft: SharedDraftRecord,
    form: object,
    scheduledSender?: ScheduledSender,
  ): Promise<Blob> {
    // Asked even when the letter was scheduled under another name, because the sign-in method
    // still comes from here.
    const { methodEpoch, displayName: ownName } = await sender(draft.connectionId);
    if (!draft.content) throw new SharedDraftError('draft_not_found', 404);
    // The migration id and the stored display name are kept out of the letter; the name is settled
    // below.
    const { attachments, migrationId, displayName, ...letter } = draft.content;
    // A scheduled sender without a name is not the same as no scheduled sender: the first sends
    // the letter without a name, the second takes the present name of the mailbox.
    const name = normalizeSenderDisplayName(scheduledSender ? scheduledSender.displayName : ownName);
    if (name === null) throw new UserError('Некорректное имя отправителя.');
    const stored = attachments.map((file) => ({ ...file, read: () => files.read(draft, file) }));
    return withContents(stored, (contents) =>
      deliveryBody(
        { baseRevision: draft.revision, ...form, ...(methodEpoch !== undefined && { methodEpoch }) },
        { ...letter, ...(name && { displayName: name }) },
        contents,
      ),
    );
  }

  async function openScheduled(
    method: 'POST' | 'PATCH' | 'DELETE',
    id: string,
    body: object,
  ): Promise<ScheduledDraft> {
    // The schedule is checked before the draft is opened. An answer without a usable one counts as
    // a failure, even though the service may have carried out the request.
    const { draft, schedule } = await askRecord(method, `${pathOf(id)}/schedule`, { body });
    if (!isSchedule(schedule)) throw new SharedDraftError(undefined, 502);
    return { draft: await openDraft(draft), schedule };
  }

  return {
    get,
    readAttachment: files.read,
    namedFile: (id: string) => namedFiles.get(id),
    listSchedules,

    async list() {
      const records: unknown[] = [];
      let providers: unknown;
      let migrationPaused = false;
      // The first page is asked for at the bare path, later ones at "/?cursor=". A pause reported
      // by any page holds for the whole list, whereas the providers are those of the last page.
      for await (const page of pages('', '/')) {
        records.push(...listOf(page.drafts));
        providers = page.providers;
        migrationPaused ||= page.migrationPaused === true;
      }
      return { drafts: await openAll(records), providers, migrationPaused };
    },

    async save(input: SaveInput): Promise<SharedDraftRecord> {
      const { id, connectionId, baseRevision, content, isMigration, onSealed } = input;
      const { attachments } = content;
      checkQuota(attachments);
      const headers = { 'X-Velmora-Draft-Write': isMigration ? 'migration' : 'ordinary' };
      for (const file of input.files ?? []) {
        // Refuses a file whose bytes differ from the size in the manifest, such as 12 bytes for a
        // stated 10. A file that the manifest doesn't name has no size to match and is refused as
        // well.
        if (attachments.find((attachment) => attachment.id === file.id)?.size !== file.bytes.length) {
          throw new UserError('Некорректное вложение общего черновика.');
        }
        // Files go up one by one before the manifest is written, so a failed upload ends the save
        // while the draft still has its former content.
        await files.store(input, file, headers);
      }
      // Sealed for the revision that this write is to create: a new draft with base 0 is sealed as
      // revision 1, one written on 4 as revision 5.
      const ciphertext = await envelope.sealManifest(input, baseRevision + 1, content);
      const attachmentIds = attachments.map((attachment) => attachment.id);
      const body = { connectionId, baseRevision, ciphertext, attachmentIds };
      await onSealed?.(writingOf(ciphertext));
      try {
        const { draft: saved } = await askRecord('PUT', pathOf(id), { body, headers });
        return await openDraft(saved);
      } catch (error) {
        // A refusal settles the matter. After any other failure the write may have arrived, so the
        // stored record is fetched.
        if (isRefusal(error)) throw error;
        const stored = await getSealed(id).catch(() => undefined);
        // The same ciphertext proves that this very write was stored, and the save counts as done.
        // Otherwise the first error is thrown, also when the second request fails.
        if (!isRecord(stored) || stored.ciphertext !== ciphertext) throw error;
        return openDraft(stored);
      }
    },

    async schedule(
      draft: SharedDraftRecord,
      sendAt: string,
      operationId: string = randomUUID(),
      scheduledSender?: ScheduledSender,
    ): Promise<ScheduledDraft> {
      const body = await handOver(draft, { operationId, sendAt }, scheduledSender);
      try {
        return await openScheduled('POST', draft.id, body);
      } catch (error) {
        if (isRefusal(error)) throw error;
        const { schedules } = await listSchedules().catch(() => ({ schedules: [] }));
        // The operation id tells this request from an earlier schedule of the same draft. If the
        // list can't be had, it counts as empty and the first error is thrown.
        const schedule = schedules.find((job) => job.operationId === operationId && job.draftId === draft.id);
        if (!schedule) throw error;
        return { draft: await get(draft.id), schedule };
      }
    },

    reschedule: (id: string, change: ScheduleChange & { sendAt: string }) =>
      openScheduled('PATCH', id, change),
    cancelSchedule: (id: string, change: ScheduleChange) => openScheduled('DELETE', id, change),

    async remove(id: string, baseRevision: number, operationId?: string): Promise<SharedDraftRecord> {
      const { draft } = await askRecord('DELETE', pathOf(id), { body: { baseRevision, operationId } });
      return openDraft(draft);
    },

    /** Sends at most once. What can't be known afterwards fails with `draft_delivery_unknown`. */
    async send(draft: SharedDraftRecord, scheduledSender?: ScheduledSender): Promise<DeliveryResult> {
      const operationId = randomUUID();
      // Stays outside the try: when the letter can't be put together, nothing has been posted, and
      // the error must not be turned into an unknown delivery.
      const body = await handOver(draft, { operationId }, scheduledSender);
      let reply: JsonRecord;
      let sent: SharedDraftRecord;
      try {
        reply = await askRecord('POST', `${pathOf(draft.id)}/send`, { body });
        // Opening the answer belongs inside the try, since the letter may have left even if its
        // record can't be read.
        sent = await openDraft(reply.draft);
      } catch (error) {
        if (isRefusal(error)) throw error;
        const now = await get(draft.id).catch(() => undefined);
        // A sent state alone isn't enough, because another device may have sent the draft. Only
        // the operation id made for this call shows that this request did it.
        if (now?.state === 'sent' && now.operationId === operationId) return earlierDelivery(now);
        throw new SharedDraftError('draft_delivery_unknown', 409);
      }
      // The service has taken the letter but isn't done with it, so the caller gets an error of
      // its own and no result.
      if (sent.state === 'sending') throw new SharedDraftError('draft_sending', 409);
      if (sent.state !== 'sent') throw new SharedDraftError('draft_delivery_unknown', 409);
      return isRecord(reply.result) ? (reply.result as DeliveryResult) : earlierDelivery(sent);
    },
  };
}

/** Of a letter that has left: its receipt names no recipients. */
export function earlierDelivery({ receipt }: SharedDraftRecord): DeliveryResult {
  // The empty recipient list means that nobody is remembered for later suggestions after such a
  // delivery.
  return {
    messageId: '',
    accepted: [],
    rejected: [],
    sentCopySaved: receipt?.sentCopySaved === true,
    warning: ['Письмо отправлено.', ...receiptNotes(receipt)].join(' '),
  };
}

/**
 * Both limits may be reached but not passed, and no id may occur twice. Sizes are checked one by
 * one before they are added up, so a negative one can't make room for another: 30 and -10 fail
 * instead of counting as 20.
 */
function checkQuota(attachments: readonly DraftAttachmentRef[]): void {
  const sizes = attachments.map(({ size }) => size);
  const fits =
    attachments.length <= MAX_ATTACHMENTS &&
    new Set(attachments.map(({ id }) => id)).size === attachments.length &&
    sizes.every((size) => Number.isSafeInteger(size) && size >= 0) &&
    sizes.reduce((total, size) => total + size, 0) <= MAX_ATTACHMENT_BYTES;
  if (!fits) throw new SharedDraftError('draft_quota_exceeded', 413);
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/**
 * Checks only that the five fields are text. The time isn't parsed, and the state isn't compared
 * with known values.
 */
function isSchedule(value: unknown): value is SharedDraftSchedule {
  if (!isRecord(value)) return false;
  const { draftId, connectionId, operationId, sendAt, state } = value;
  return [draftId, connectionId, operationId, sendAt, state].every((text) => typeof text === 'string');
}
