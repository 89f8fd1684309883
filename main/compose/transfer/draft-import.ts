/*
 * Imports drafts from an encrypted file in two steps, a preview and the application of the user's
 * choices, tied together by a token. The closure keeps at most one pending preview with its open
 * file, and a running flag that keeps the two steps from overlapping. counterpart records how each
 * draft relates to the local profile, and assertUnchanged computes this again inside mutate, so a
 * choice applies to the state that the user saw. A preview is closed by a successful import, by
 * being discarded, by a newer preview or by its timer.
 */
import { hash, randomUUID } from 'node:crypto';
import type { OperationTable } from '../../../shared/bridge/operations.ts';
import { DRAFT_IMPORT_ACTIONS } from '../../../shared/compose/draft-transfer.ts';
import type { DraftImportAction, DraftImportItem } from '../../../shared/compose/operations.ts';
import { assertPassphrase } from '../../../shared/passphrase.ts';
import { isRecord } from '../../../shared/records.ts';
import { UserError } from '../../../shared/user-error.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import type { FileDialogs } from '../../shell/desktop-shell.ts';
import {
  assertAttachmentSize,
  attachmentReference,
  MAX_STORED_ATTACHMENTS_BYTES,
  storedAttachments,
} from '../drafts/attachment-rules.ts';
import { storeDraftSignature } from '../drafts/draft-signature.ts';
import { type StoredDraft, scheduledDraft } from '../drafts/stored-draft.ts';
import type { LeavingFile, LetterAttachments } from '../sending/letter-attachments.ts';
import { readDraftIds } from './draft-export.ts';
import { type DraftFile, openDraftArchive } from './draft-file.ts';
import { DRAFT_FILE_FILTERS, type FiledDraft } from './draft-file-format.ts';

const PREVIEW_LASTS_MS = 10 * 60_000;

type Status = DraftImportItem['status'];
/** What stood here for a draft of the file when the user looked at it. */
type Counterpart = { accountId: string | undefined; revision: string | undefined; status: Status };
type Candidate = Counterpart & { draft: FiledDraft };
type Choice = Candidate & { action: DraftImportAction };
type Preview = {
  token: string;
  file: DraftFile;
  candidates: Candidate[];
  timer: NodeJS.Timeout;
  /**
   * Set when the time runs out. During an import the file is still in use, so applyDraftImport
   * closes it afterwards.
   */
  isExpired?: true;
};

type Dependencies = ProfileStore & {
  dialogs: Pick<FileDialogs, 'open'>;
  attachments: Pick<LetterAttachments, 'store' | 'discard'>;
};

/** Brings drafts from a file to this computer. The user first sees what is in it and what it would replace. */
export function createDraftImport({ load, mutate, dialogs, attachments }: Dependencies) {
  let running: 'preview' | 'import' | undefined;
  let pending: Preview | undefined;

  function close(preview: Preview | undefined): void {
    if (!preview) return;
    // Another preview may be pending by now, and it has to stay.
    if (pending === preview) pending = undefined;
    clearTimeout(preview.timer);
    void preview.file.close();
  }

  function openPreview(file: DraftFile, profile: ProfileDocument): Preview {
    const candidates = file.drafts.map((draft) => ({ draft, ...counterpart(profile, draft) }));
    // The callback runs long after preview is assigned below, so it may refer to it. unref keeps
    // the timer from holding the process open.
    const timer = setTimeout(() => {
      preview.isExpired = true;
      if (running !== 'import') close(preview);
    }, PREVIEW_LASTS_MS).unref();
    const preview: Preview = { token: randomUUID(), file, candidates, timer };
    return preview;
  }

  async function store(
    profile: ProfileDocument,
    choices: readonly Choice[],
    file: DraftFile,
    written: string[],
  ) {
    // Has to come first: the profile and the stored attachments stay untouched until every choice
    // still fits.
    for (const choice of choices) assertUnchanged(profile, choice);
    const replaced = new Set(
      choices.filter(({ action }) => action === 'replace').map(({ draft }) => draft.id),
    );
    // Replaced drafts drop out of the sum, so their attachments make room for the new ones. For a
    // copy, the local draft stays and both count.
    const remaining = (profile.drafts ?? []).filter(({ id }) => !replaced.has(id));
    const incoming = choices.flatMap(({ draft }) => draft.attachments);
    assertAttachmentSize(
      [...incoming, ...remaining.flatMap(storedAttachments)],
      MAX_STORED_ATTACHMENTS_BYTES,
      'Недостаточно места для вложений черновиков. Освободите место и повторите импорт.',
    );
    const imported: StoredDraft[] = [];
    for (const { draft, accountId = '', action } of choices) {
      const { accountEmail, mailSignature, ...text } = draft;
      const signature = storeDraftSignature(profile, mailSignature);
      // The local draft in case of a replacement, otherwise false or undefined, which spread to
      // nothing below.
      const replaced = action === 'replace' && profile.drafts?.find(({ id }) => id === draft.id);
      const files = draft.attachments.map((filed): LeavingFile => {
        return { ...filed, id: randomUUID(), isStored: false, read: () => file.readAttachment(filed) };
      });
      // written has to be the array from applyDraftImport, because the callback there hands it to
      // discard.
      await attachments.store(files, profile, written);
      // The order matters: text brings the id and attachments from the file, and the members after
      // it override them.
      imported.push({
        ...(replaced && placeOf(replaced)),
        ...text,
        id: action === 'copy' || isInRecovery(profile, draft.id) ? randomUUID() : draft.id,
        accountId,
        ...(signature && { mailSignature: signature }),
        attachments: files.map(attachmentReference),
      });
    }
    // Newest first. The sort is stable, so at equal dates an imported draft stands before a local
    // one.
    profile.drafts = [...imported, ...remaining].sort(
      (one, other) => Date.parse(other.updatedAt) - Date.parse(one.updatedAt),
    );
    // One import, one replacement and one copy give count 3, replaced 1 and copies 1.
    const copies = choices.filter(({ action }) => action === 'copy').length;
    return { count: choices.length, replaced: replaced.size, copies };
  }

  return {
    async previewDraftImport({ passphrase }) {
      if (running) throw new UserError('Дождитесь окончания импорта.');
      assertPassphrase(passphrase);
      // Set before the first await, so a second call is refused while the dialog is still open.
      running = 'preview';
      try {
        const [path] = await dialogs.open({ title: 'Импортировать черновики', filters: DRAFT_FILE_FILTERS });
        if (!path) return null;
        const file = await openDraftArchive(path, passphrase);
        // The file belongs to no preview yet, so it has to be closed here if the profile can't be
        // loaded.
        const profile = await load().catch(async (error: unknown) => {
          await file.close();
          throw error;
        });
        // The earlier preview is given up at this point and not before: a cancelled dialog or a
        // wrong passphrase leaves it usable.
        close(pending);
        pending = openPreview(file, profile);
        const { token, candidates } = pending;
        return { token, items: candidates.map((candidate) => previewItem(profile, candidate)) };
      } finally {
        running = undefined;
      }
    },

    async applyDraftImport({ token, choices }) {
      const preview = pending;
      if (preview?.token !== token || running) {
        throw new UserError('Откройте файл заново, чтобы проверить список черновиков.');
      }
      // Runs before the flag is set, so refused choices leave the preview ready for another
      // attempt.
      const chosen = readChoices(choices, preview.candidates);
      const written: string[] = [];
      running = 'import';
      try {
        const result = await mutate(
          (profile) => store(profile, chosen, preview.file, written),
          () => attachments.discard(written),
        );
        // Reached on success. After a failure the preview stays pending, and its token can be used
        // again until the time runs out.
        close(preview);
        return result;
      } finally {
        running = undefined;
        if (preview.isExpired) close(preview);
      }
    },

    async discardDraftImport(token) {
      // An unknown token or a running import makes this do nothing, without an error.
      if (pending?.token === token && running !== 'import') close(pending);
    },
  } satisfies Partial<OperationTable>;
}

function counterpart(profile: ProfileDocument, { id, accountEmail }: FiledDraft): Counterpart {
  // The file holds addresses in lower case, so just the local side is converted.
  const accountId = profile.accounts.find(({ email }) => email.toLowerCase() === accountEmail)?.id;
  const local = profile.drafts?.find((draft) => draft.id === id);
  // The hash stands for the whole local draft. It is undefined without one, so a draft that
  // appears after the preview counts as a change too.
  const revision = local && hash('sha256', JSON.stringify(local));
  // A draft whose sending nobody could confirm must keep its warning.
  const isBound = scheduledDraft(profile, id) || local?.sendingSince !== undefined;
  // The first match wins: a missing account outranks a pending sending, which outranks a plain
  // conflict.
  const status = !accountId ? 'unavailable' : isBound ? 'protected' : local ? 'conflict' : 'new';
  return { accountId, revision, status };
}

function previewItem(profile: ProfileDocument, { draft, status }: Candidate): DraftImportItem {
  const { id, subject, accountEmail, updatedAt, attachments } = draft;
  const local = profile.drafts?.find((known) => known.id === id);
  return {
    id,
    subject,
    accountEmail,
    updatedAt,
    attachmentCount: attachments.length,
    status,
    ...(local && { localSubject: local.subject, localUpdatedAt: local.updatedAt }),
  };
}

function readChoices(choices: unknown, candidates: readonly Candidate[]): Choice[] {
  if (!Array.isArray(choices)) throw new UserError('Выберите черновики для импорта.');
  const wanted = choices.map((choice: unknown) => (isRecord(choice) ? choice : {}));
  readDraftIds(wanted.map(({ id }) => id));
  return wanted.map(({ id, action }) => {
    const candidate = candidates.find(({ draft }) => draft.id === id);
    // find returns the entry of the table instead of the outside value, which gives the action its
    // type. An unknown id has no candidate and ends in the same error.
    const allowed = candidate && DRAFT_IMPORT_ACTIONS[candidate.status].find((known) => known === action);
    if (!allowed) throw new UserError('Выберите доступное действие для каждого черновика.');
    return { ...candidate, action: allowed };
  });
}

function assertUnchanged(profile: ProfileDocument, { draft, accountId, revision, action }: Choice): void {
  const now = counterpart(profile, draft);
  const isSame = now.accountId === accountId && now.revision === revision;
  // The revision covers the draft itself. If the draft was scheduled in the meantime, the status
  // is now protected, and the actions for that status decide.
  if (!isSame || !DRAFT_IMPORT_ACTIONS[now.status].includes(action)) {
    throw new UserError('Черновики или аккаунты изменились. Откройте файл заново.');
  }
}

/** What is replaced may be on the sync service already: the new text takes its place there, too. */
function placeOf({ there, keepLocal }: StoredDraft): Partial<StoredDraft> {
  // Missing members stay absent instead of being added as undefined.
  return { ...(there && { there }), ...(keepLocal && { keepLocal }) };
}

/** A draft that moved elsewhere keeps its id for its recovery copy. */
function isInRecovery({ draftRecovery = [] }: ProfileDocument, id: string): boolean {
  return draftRecovery.some((draft) => draft.id === id);
}
