import { randomUUID } from 'node:crypto';
import type { DeliveryResult, DraftAttachmentRef } from '../../../shared/compose/draft.ts';
import { normalizeSenderDisplayName } from '../../../shared/compose/sender-display-name.ts';
import { isRecord, type JsonRecord } from '../../../shared/records.ts';
import { UserError } from '../../../shared/user-error.ts';
import { readBytes } from '../../kit/files/read-bytes.ts';
import { recipientLists } from '../../mail/smtp/recipients.ts';
import { createUserSeal } from '../../sync/sealing/user-seal.ts';
import { unread } from '../../sync/service/ask-service.ts';
import { type LetterFile, readContent } from '../sending/letter-attachments.ts';
import { blobOf, jsonWithBlobs } from './blob-body.ts';
import type { AskDrafts } from './draft-transport.ts';
import {
  earlierDelivery,
  isDraftRecord,
  isManifestOf,
  isSchedule,
  type SharedDraftManifest,
  type SharedDraftRecord,
  type SharedDraftSchedule,
  UNTOLD_DELIVERY,
} from './shared-draft.ts';
import { isMissing, isRefusal, SharedDraftError } from './shared-draft-error.ts';

/** Part of the key and of everything sealed with it. All clients use this label, so it never changes. */
const PURPOSE = 'velmora-mail:shared-drafts:v1';
/** 12 random bytes in base64, at the beginning of every sealed text. */
const NONCE_LENGTH = 16;
/** The maximum for one list. */
const MAX_PAGES = 200;

type Dependencies = {
  userId: string;
  vaultKey: string;
  ask: AskDrafts;
  /** Returns the sender name of a mailbox, and the sign-in method that this computer knows of. */
  sender(
    connectionId: string,
  ): Promise<{ displayName?: string | undefined; methodEpoch?: number | undefined }>;
  /** Called with what the service has of a letter after a change. */
  changed(draft: SharedDraftRecord, schedule?: SharedDraftSchedule): void;
};

type DraftRef = Pick<SharedDraftRecord, 'id' | 'connectionId'>;
type SaveInput = DraftRef & {
  /** The revision that the content was written on; 0 for a new draft. */
  baseRevision: number;
  content: SharedDraftManifest;
  /** Files that the service doesn't have yet. */
  files: readonly LetterFile[];
  /** True while a draft of this computer moves to the service. */
  isMigration: boolean;
  /** Called before anything can be stored there, so that this save is recognised later even without an answer. */
  onSealed(writing: string): Promise<void>;
};
type RemovedDraft = Pick<SharedDraftRecord, 'id' | 'revision' | 'operationId'> & Partial<SharedDraftRecord>;
/** The latest version of a schedule that this computer knows. */
export type ScheduleVersion = Pick<SharedDraftSchedule, 'draftId' | 'revision' | 'operationId'> & {
  scheduleRevision?: number | undefined;
};
export type DraftClient = ReturnType<typeof createDraftClient>;

/** Client of the service that keeps shared drafts. It sees only sealed data until a letter is sent. */
export function createDraftClient({ userId, vaultKey, ask, sender, changed }: Dependencies) {
  const seal = createUserSeal(PURPOSE, { userId, vaultKey });
  /** All files that any draft has listed, including those that another device has removed since. */
  const namedFiles = new Map<string, DraftAttachmentRef & { draftId: string }>();

  /** A record without ciphertext has no content. */
  async function openDraft(record: unknown): Promise<SharedDraftRecord> {
    if (!isDraftRecord(record)) return failToOpen();
    const { ciphertext, attachmentIds, ...draft } = record;
    if (ciphertext === undefined) return draft;
    const { id, connectionId, revision } = draft;
    const text = String(ciphertext);
    const content = await seal
      .openJson(Buffer.from(text, 'base64'), connectionId, id, 'manifest', revision)
      .catch(failToOpen);
    if (!isManifestOf(content, attachmentIds)) return failToOpen();
    for (const file of content.attachments) namedFiles.set(file.id, { ...file, draftId: id });
    return { ...draft, content, writing: writingOf(text) };
  }

  /** Rejects an answer about another draft, which could otherwise be sent or overwritten. */
  async function openReply(id: string, { draft }: JsonRecord): Promise<SharedDraftRecord> {
    if (isRecord(draft) && draft.id !== id) throw new SharedDraftError(undefined, 502);
    return openDraft(draft);
  }

  /** Marks drafts that were sealed with another key. Throws if none can be opened: the key here is wrong. */
  async function openAll(records: readonly unknown[]): Promise<SharedDraftRecord[]> {
    const failures: unknown[] = [];
    const drafts: SharedDraftRecord[] = [];
    for (const record of records) {
      try {
        drafts.push(await openDraft(record));
      } catch (error) {
        failures.push(error);
        const { ciphertext, ...rest } = isRecord(record) ? record : {};
        if (isDraftRecord(rest)) drafts.push({ ...rest, isUnreadable: true });
      }
    }
    if (failures.length > 0 && failures.length === records.length) throw failures[0];
    return drafts;
  }

  const get = async (id: string) => openReply(id, await ask('GET', pathOf(id)));

  const find = (id: string) =>
    get(id).catch((error: unknown) => {
      if (isMissing(error)) return undefined;
      throw error;
    });

  /** Returns all pages of a list. Stops at a cursor that has occurred before. */
  async function listPages(path: string): Promise<JsonRecord[]> {
    const pages = [await ask('GET', path)];
    const seen = new Set<unknown>();
    for (;;) {
      const cursor = pages.at(-1)?.nextCursor;
      if (!cursor || seen.has(cursor) || pages.length === MAX_PAGES) return pages;
      seen.add(cursor);
      pages.push(await ask('GET', `${path || '/'}?cursor=${encodeURIComponent(String(cursor))}`));
    }
  }

  async function openFile({ id, connectionId }: DraftRef, fileId: string): Promise<Buffer & Disposable> {
    const { sealed } = await ask('GET', pathOf(id, 'attachments', fileId), {
      read: async (response, maxBytes, onData) => ({
        sealed: await readBytes(response, maxBytes, 'Вложение слишком большое.', onData),
      }),
    });
    return seal.open(sealed as Buffer, connectionId, id, 'attachment', fileId).catch(failToOpen);
  }
  /** The caller disposes of the content with `using`. */
  const readAttachment = (draft: DraftRef, { id, size }: Pick<DraftAttachmentRef, 'id' | 'size'>) =>
    readContent({ size, read: () => openFile(draft, id) });

  /** The content of a file never changes under its id while the draft exists. */
  async function storeFile(
    draft: DraftRef,
    fileId: string,
    content: Buffer,
    write: Record<string, string>,
  ): Promise<void> {
    const { id, connectionId } = draft;
    const body = await blobOf(await seal.seal(content, connectionId, id, 'attachment', fileId));
    const path = `${pathOf(id, 'attachments', fileId)}?connectionId=${encodeURIComponent(connectionId)}`;
    const headers = { ...write, 'Content-Type': 'application/octet-stream' };
    try {
      await ask('PUT', path, { body, headers, read: unread });
    } catch (error) {
      // An earlier try has stored the file without an answer. Compare the content: sealed files always differ.
      if (!isRefusal(error) || error.status !== 409) throw error;
      using stored = await openFile(draft, fileId);
      if (!stored.equals(content)) throw error;
    }
  }

  /**
   * Builds the request with the unsealed letter, which the service needs for sending it. `scheduledName` is the sender
   * name at the time of scheduling. A letter scheduled before its mailbox was connected for all devices has none.
   */
  async function deliveryOf(draft: SharedDraftRecord, form: object, scheduledName?: string): Promise<Blob> {
    const { methodEpoch, displayName: ownName } = await sender(draft.connectionId);
    if (!draft.content) throw new SharedDraftError('draft_not_found', 404);
    const { attachments, migrationId, displayName: _, ...letter } = draft.content;
    const displayName = normalizeSenderDisplayName(scheduledName ?? ownName);
    if (displayName === null) throw new UserError('Некорректное имя отправителя.');
    const files: object[] = [];
    for (const file of attachments) {
      using content = await readAttachment(draft, file);
      files.push({ filename: file.filename, contentBase64: await blobOf(content, 'base64') });
    }
    const recipients = recipientLists(letter);
    const message = { ...letter, ...recipients, displayName: displayName || undefined, attachments: files };
    return jsonWithBlobs({ baseRevision: draft.revision, ...form, methodEpoch, message });
  }

  /** Sends at most once. Throws `draft_delivery_unknown` if the result can't be found out. */
  async function deliver(draft: SharedDraftRecord, scheduledName?: string): Promise<DeliveryResult> {
    const operationId = randomUUID();
    const body = await deliveryOf(draft, { operationId }, scheduledName);
    try {
      const reply = await ask('POST', pathOf(draft.id, 'send'), { body });
      const { state, receipt } = await openReply(draft.id, reply);
      if (state === 'sending') throw new SharedDraftError('draft_sending');
      if (state === 'sent') {
        return isRecord(reply.result) ? { ...UNTOLD_DELIVERY, ...reply.result } : earlierDelivery(receipt);
      }
    } catch (error) {
      if (isRefusal(error)) throw error;
      const now = await get(draft.id).catch(() => undefined);
      if (now?.state === 'sent' && now.operationId === operationId) return earlierDelivery(now.receipt);
    }
    throw new SharedDraftError('draft_delivery_unknown');
  }

  async function askSchedule(
    method: 'POST' | 'PATCH' | 'DELETE',
    id: string,
    body: object,
  ): Promise<SharedDraftRecord> {
    const reply = await ask(method, pathOf(id, 'schedule'), { body });
    const { schedule } = reply;
    if (!isSchedule(schedule)) throw new SharedDraftError(undefined, 502);
    const draft = await openReply(id, reply);
    changed(draft, schedule);
    return draft;
  }

  async function listSchedules() {
    const pages = await listPages('/schedule');
    return {
      schedules: pages.flatMap(({ schedules }) => listOf(schedules).filter(isSchedule)),
      schedulingEnabled: pages.at(-1)?.enabled === true,
      managedImapScheduling: pages.at(-1)?.managedImapScheduling === true,
    };
  }

  /** Returns the letter that was scheduled with this operation, if any. */
  async function findSchedule(operationId: string): Promise<SharedDraftRecord | undefined> {
    const { schedules } = await listSchedules();
    const schedule = schedules.find((job) => job.operationId === operationId);
    const draft = schedule && (await find(schedule.draftId));
    if (draft) changed(draft, schedule);
    return draft;
  }

  return {
    get,
    find,
    readAttachment,
    namedFile: (id: string) => namedFiles.get(id),

    async list() {
      const pages = await listPages('');
      const drafts = await openAll(pages.flatMap(({ drafts }) => listOf(drafts)));
      return {
        // A draft that moves to the next page during the listing appears twice.
        drafts: new Map(drafts.map((draft) => [draft.id, draft])),
        providers: pages.at(-1)?.providers,
        migrationPaused: pages.some(({ migrationPaused }) => migrationPaused === true),
      };
    },

    listSchedules,

    async save(input: SaveInput): Promise<SharedDraftRecord> {
      const { id, connectionId, baseRevision, content, files, isMigration, onSealed } = input;
      const headers = { 'X-Velmora-Draft-Write': isMigration ? 'migration' : 'ordinary' };
      for (const file of files) {
        using content = await readContent(file);
        await storeFile(input, file.id, content, headers);
      }
      const sealed = await seal.sealJson(content, connectionId, id, 'manifest', baseRevision + 1);
      const ciphertext = sealed.toString('base64');
      await onSealed(writingOf(ciphertext));
      const attachmentIds = content.attachments.map((attachment) => attachment.id);
      const body = { connectionId, baseRevision, ciphertext, attachmentIds };
      return openReply(id, await ask('PUT', pathOf(id), { body, headers }));
    },

    /** Schedules at most once. Without an answer, the list of schedules tells whether the service has the letter. */
    async schedule(
      draft: SharedDraftRecord,
      sendAt: string,
      operationId: string = randomUUID(),
      scheduledName?: string,
    ): Promise<SharedDraftRecord> {
      const body = await deliveryOf(draft, { operationId, sendAt }, scheduledName);
      try {
        return await askSchedule('POST', draft.id, body);
      } catch (error) {
        const found = isRefusal(error) ? undefined : await findSchedule(operationId).catch(() => undefined);
        if (!found) throw error;
        return found;
      }
    },
    findSchedule,
    /** Changes the time of a scheduled letter. Without a new time it becomes a draft again. */
    changeSchedule(known: ScheduleVersion, sendAt?: string): Promise<SharedDraftRecord> {
      const { draftId, revision: baseRevision, operationId, scheduleRevision } = known;
      const change = { baseRevision, operationId, scheduleRevision, sendAt };
      return askSchedule(sendAt === undefined ? 'DELETE' : 'PATCH', draftId, change);
    },

    /** The operation is named only for a letter that may have been sent. */
    async remove({ id, revision, state, operationId }: RemovedDraft): Promise<void> {
      const body = { baseRevision: revision, ...(state !== 'draft' && { operationId }) };
      changed(await openReply(id, await ask('DELETE', pathOf(id), { body })));
    },

    /** Only reports the delivery of a letter that has been sent already. */
    async send(draft: SharedDraftRecord, scheduledName?: string): Promise<DeliveryResult> {
      const isSent = draft.state === 'sent';
      const delivery = isSent ? earlierDelivery(draft.receipt) : await deliver(draft, scheduledName);
      changed({ ...draft, state: 'sent' });
      return delivery;
    },
  };
}

const pathOf = (...parts: string[]) => parts.map((part) => `/${encodeURIComponent(part)}`).join('');
const writingOf = (ciphertext: string) => ciphertext.slice(0, NONCE_LENGTH);
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

function failToOpen(cause?: unknown): never {
  throw new UserError('Не удалось расшифровать общий черновик. Проверьте пароль Velmora Sync.', { cause });
}
