import {
  isBase64,
  isRevision,
  isText,
  isUuid,
  listOf,
  MalformedRequest,
  Refusal,
  readForm,
} from '../stand-ins/forms.ts';
import type { Call, Chapter } from './chapter.ts';
import { mailConnections } from './connections.ts';
import { createDeliveries, sendLetter } from './draft-delivery.ts';
import {
  type Draft,
  type DraftSettings,
  draftIn,
  type Letter,
  MAX_FILES,
  sharedDrafts,
  visibleDrafts,
} from './draft-records.ts';
import { draftScheduleRoutes } from './draft-schedule.ts';
import type { MailSettings } from './mail-settings.ts';
import { onePage } from './paging.ts';
import type { User } from './users.ts';

/** Encryption adds a nonce and a tag. */
const SEAL_BYTES = 28;
const MAX_FILE_BYTES = 20 * 1024 * 1024 + SEAL_BYTES;
const MAX_MANIFEST_BYTES = 20 * 1024 * 1024;

export function createSharedDrafts(now: () => number, mail: MailSettings) {
  const sentMail: Letter[] = [];
  const settings: DraftSettings = {
    providers: ['outlook', 'yandex', 'gmail', 'custom'],
    migrationPaused: false,
    schedulingEnabled: true,
    managedImapScheduling: true,
    pageSize: 100,
    isFull: false,
    hidesDisconnected: false,
    async deliver(letter) {
      sentMail.push(letter);
      return sendLetter(mail, letter);
    },
  };
  const deliveries = createDeliveries(now, settings);

  function checkWrite({ headers }: Call) {
    const kind = headers.get('x-velmora-draft-write');
    if (kind !== 'ordinary' && kind !== 'migration') throw new MalformedRequest('no kind of write');
    if (kind === 'migration' && settings.migrationPaused) throw new Refusal(503, 'draft_migration_paused');
  }
  function hasDrafts(user: User, connectionId: string | null): boolean {
    const { provider = '', status } = mailConnections(user).get(connectionId ?? '') ?? {};
    return settings.providers.includes(provider) && status !== 'disconnected';
  }

  function list({ user, query }: Call) {
    const { providers, migrationPaused, pageSize } = settings;
    const { items, nextCursor } = onePage(visibleDrafts(user, settings), query, pageSize);
    return { drafts: items, providers, migrationPaused, nextCursor };
  }

  const routes: NonNullable<Chapter['signedIn']> = {
    'GET /v1/shared-drafts': list,
    'GET /v1/shared-drafts/': list,
    ...draftScheduleRoutes(now, settings),

    'GET /v1/shared-drafts/{id}'({ user, params }) {
      const draft = visibleDrafts(user, settings).find(({ id }) => id === params.id);
      if (!draft) throw new Refusal(404, 'draft_not_found');
      return { draft };
    },

    'PUT /v1/shared-drafts/{id}'(call) {
      checkWrite(call);
      const { user, params, body } = call;
      const { id = '' } = params;
      const { baseRevision, ...content } = readForm(body, {
        connectionId: isText,
        baseRevision: isRevision,
        ciphertext: isBase64(SEAL_BYTES, MAX_MANIFEST_BYTES),
        attachmentIds: listOf(isUuid, MAX_FILES),
      });
      if (!isUuid(id)) throw new MalformedRequest('the draft id is no UUID');
      const { drafts, files } = sharedDrafts(user);
      const stored =
        drafts.get(id) || baseRevision > 0 ? draftIn('draft', user, id, baseRevision) : undefined;
      const { connectionId } = stored ?? content;
      if (content.connectionId !== connectionId || !hasDrafts(user, connectionId)) {
        throw new Refusal(409, 'draft_conflict', stored && { draft: stored });
      }
      if (content.attachmentIds.some((file) => !files.get(id)?.has(file))) {
        throw new Refusal(404, 'draft_attachment_not_found');
      }
      if (settings.isFull) throw new Refusal(413, 'draft_quota_exceeded');
      const draft: Draft = { id, ...content, revision: baseRevision + 1, state: 'draft', updatedAt: now() };
      drafts.set(id, draft);
      return { draft };
    },

    'PUT /v1/shared-drafts/{id}/attachments/{fileId}'(call) {
      checkWrite(call);
      const { user, params, query, headers, body } = call;
      const { id = '', fileId = '' } = params;
      if (!isUuid(id) || !isUuid(fileId)) throw new MalformedRequest('the draft or file id is no UUID');
      const isBytes = headers.get('content-type') === 'application/octet-stream';
      if (!isBytes || !(body instanceof Uint8Array) || body.length < SEAL_BYTES) {
        throw new MalformedRequest('no sealed bytes');
      }
      // Not 409, because that means that the file already exists.
      if (!hasDrafts(user, query.get('connectionId'))) throw new Refusal(404, 'draft_not_found');
      const { files } = sharedDrafts(user);
      const ofDraft = files.get(id) ?? new Map<string, Uint8Array>();
      if (ofDraft.has(fileId)) throw new Refusal(409, 'draft_attachment_exists');
      if (settings.isFull || body.length > MAX_FILE_BYTES) throw new Refusal(413, 'draft_quota_exceeded');
      files.set(id, ofDraft.set(fileId, body));
      return {};
    },

    'GET /v1/shared-drafts/{id}/attachments/{fileId}'({ user, params }) {
      const bytes = sharedDrafts(user)
        .files.get(params.id ?? '')
        ?.get(params.fileId ?? '');
      if (!bytes) throw new Refusal(404, 'draft_attachment_not_found');
      return new Response(Buffer.from(bytes), { headers: { 'Content-Type': 'application/octet-stream' } });
    },

    'POST /v1/shared-drafts/{id}/send': deliveries.send,

    'DELETE /v1/shared-drafts/{id}'({ user, params, body }) {
      const form = readForm(body, { baseRevision: isRevision }, { operationId: isUuid });
      const state = form.operationId === undefined ? 'draft' : 'uncertain';
      const draft = draftIn(state, user, params.id, form.baseRevision);
      if (draft.operationId !== form.operationId) throw new Refusal(409, 'draft_conflict', { draft });
      const { drafts, files } = sharedDrafts(user);
      const { id, connectionId, revision } = draft;
      const deleted: Draft = { id, connectionId, revision, state: 'deleted', updatedAt: now() };
      drafts.set(id, deleted);
      files.delete(id);
      return { draft: deleted };
    },
  };

  /** Time passes only between requests here, so letters that are due are sent before each answer. */
  const afterDueSends = Object.entries(routes).map(([route, answer]) => [
    route,
    async (call: Call) => {
      await deliveries.sendDue(call.user);
      return answer(call);
    },
  ]);
  const chapter: Chapter = {
    malformedCode: 'draft_invalid_request',
    signedIn: Object.fromEntries(afterDueSends),
  };
  return {
    chapter,
    draftSettings: settings,
    /** The letters sent so far, unless `draftSettings.deliver` was replaced. */
    sentMail,
    sendDueDrafts: deliveries.sendDue,
  };
}
