/*
 * Exports drafts to an encrypted file and imports them after a preview. previewDraftImport opens
 * the file and pairs each draft with its local counterpart; applyDraftImport then accepts choices
 * for that preview's token and changes the profile through importDrafts. The running promise keeps
 * previews and imports apart and lets close wait for them, while pending holds the preview that
 * can be applied. Exports have a flag of their own and may run beside an import.
 */
import { randomUUID } from 'node:crypto';
import type { OperationTable } from '../../../shared/bridge/operations.ts';
import { DRAFT_IMPORT_ACTIONS, MAX_TRANSFER_DRAFTS } from '../../../shared/compose/draft-transfer.ts';
import type { DraftImportAction, DraftImportItem } from '../../../shared/compose/operations.ts';
import { assertPassphrase } from '../../../shared/passphrase.ts';
import { isRecord } from '../../../shared/records.ts';
import { UserError } from '../../../shared/user-error.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import type { FileDialogs } from '../../shell/desktop-shell.ts';
import { assertStoreBudget, attachmentKey } from '../drafts/draft-attachments.ts';
import { draftOf, scheduleOf } from '../drafts/profile-drafts.ts';
import { publicDraft, type StoredDraft } from '../drafts/stored-draft.ts';
import type { LetterAttachments, StoreFiles } from '../sending/letter-attachments.ts';
import { type DraftFile, isDraftId, openDraftArchive, writeDraftArchive } from './draft-file.ts';

const FILTERS = [{ name: 'Зашифрованные черновики Velmora', extensions: ['velmora-drafts'] }];
const PREVIEW_LASTS_MS = 10 * 60_000;

/** A draft of the file, with the draft of this computer that it would replace. */
type Candidate = {
  draft: DraftFile['drafts'][number];
  accountId: string | undefined;
  /**
   * Kept from the time of the preview, so assertUnchanged can compare it with the draft at the
   * time of the import.
   */
  local: StoredDraft | undefined;
  status: DraftImportItem['status'];
};
type Choice = Candidate & { action: DraftImportAction };
type Preview = { token: string; file: DraftFile; candidates: Candidate[]; timer: NodeJS.Timeout };

type Dependencies = Pick<ProfileStore, 'load'> & {
  dialogs: FileDialogs;
  attachments: Pick<LetterAttachments, 'ofDraft' | 'mutate'>;
  /** Returns the drafts that only the sync service has. */
  listShared: () => Promise<readonly { id: string }[]>;
};

/**
 * Exports drafts of this computer to an encrypted file, and imports them. The user first sees the content of the file
 * and the drafts that it would replace.
 */
export function createDraftTransfer({ load, dialogs, attachments, listShared }: Dependencies) {
  let isExporting = false;
  let pending: Preview | undefined;
  /** Resolves when the running import or opening of a file has ended. */
  let running: Promise<unknown> | undefined;

  function alone<Result>(work: () => Promise<Result>): Promise<Result> {
    // work starts at once and runs up to its first await. The finally callback runs in a later
    // microtask, so running is set below before it can be cleared.
    const result = work().finally(() => {
      running = undefined;
    });
    // Without the catch, a failed import would make close reject too, before it has released the
    // file.
    running = result.catch(() => {});
    return result;
  }

  /** A running import still needs the file. */
  async function close(preview: Preview): Promise<void> {
    await running;
    // A newer preview may have taken the place of this one during the wait.
    if (pending === preview) pending = undefined;
    clearTimeout(preview.timer);
    await preview.file.close();
  }

  return {
    async exportDraftArchive({ draftIds, passphrase }) {
      if (isExporting) throw new UserError('Дождитесь окончания экспорта.');
      const ids = readDraftIds(draftIds);
      assertPassphrase(passphrase);
      isExporting = true;
      try {
        const profile = await load();
        const drafts = ids.map((id) => {
          const draft = draftOf(profile, id);
          const account = profile.accounts.find((known) => known.id === draft?.accountId);
          // The draft may have been deleted, lost its account or been scheduled since the page
          // listed it.
          if (!draft || !account || scheduleOf(profile, id)) {
            throw new UserError('Обновите список доступных черновиков.');
          }
          const files = attachments.ofDraft(draft);
          // The address goes into the file because another computer can know the same account
          // under a different id. The attachments come last, so the files to read replace any list
          // from publicDraft.
          return { ...publicDraft(draft, profile), accountEmail: account.email, attachments: files };
        });
        // Checks the key before the user has to choose a file name.
        if (drafts.some((draft) => draft.attachments.length > 0)) attachmentKey(profile).fill(0);
        const path = await dialogs.save({
          title: 'Экспортировать черновики',
          defaultName: 'Velmora Mail.velmora-drafts',
          filters: FILTERS,
        });
        // A cancelled dialog isn't an error: nothing is written and the result is false.
        if (path) await writeDraftArchive(path, passphrase, drafts);
        return Boolean(path);
      } finally {
        isExporting = false;
      }
    },

    async previewDraftImport({ passphrase }) {
      if (running) throw new UserError('Дождитесь окончания импорта.');
      assertPassphrase(passphrase);
      return alone(async () => {
        const [path] = await dialogs.open({ title: 'Импортировать черновики', filters: FILTERS });
        if (!path) return null;
        // Loaded before the file is opened, so a failure here leaves no open handle behind.
        const profile = await load();
        const file = await openDraftArchive(path, passphrase);
        // Not awaited, because close waits for the running work, which is this very function:
        // neither would ever end. When close goes on, pending is already the new preview, which it
        // leaves alone.
        if (pending) void close(pending);
        const candidates = file.drafts.map((draft) => candidateFor(profile, draft));
        // The callback may name preview before its declaration, since it runs long after the
        // assignment. If an import is running by then, close waits for its end.
        const timer = setTimeout(() => close(preview), PREVIEW_LASTS_MS).unref();
        const preview: Preview = { token: randomUUID(), file, candidates, timer };
        pending = preview;
        return { token: preview.token, items: candidates.map(previewItem) };
      });
    },

    async applyDraftImport({ token, choices }) {
      const preview = pending;
      if (preview?.token !== token || running) {
        throw new UserError('Откройте файл заново, чтобы проверить список черновиков.');
      }
      // Throws before the work starts, so refused choices leave the preview open for another
      // attempt.
      const chosen = readChoices(choices, preview.candidates);
      return alone(async () => {
        // Asked before mutate, so a failure here leaves the profile untouched.
        const shared = await listShared();
        const result = await attachments.mutate((profile, store) =>
          importDrafts(profile, chosen, shared, store),
        );
        // Reached on success; a failed import keeps its preview. The token is invalid from here
        // on, and the file is closed once this work has ended.
        pending = undefined;
        void close(preview);
        return result;
      });
    },

    async discardDraftImport(token) {
      // During an import this waits for the end and doesn't interrupt it.
      if (pending?.token === token) await close(pending);
    },
  } satisfies Partial<OperationTable>;
}

async function importDrafts(
  profile: ProfileDocument,
  choices: readonly Choice[],
  shared: readonly { id: string }[],
  store: StoreFiles,
) {
  // Comes before any attachment is stored, so one outdated choice refuses the whole import.
  for (const choice of choices) assertUnchanged(profile, choice);
  const replaced = choices.flatMap(({ action, draft }) => (action === 'replace' ? draft.id : []));
  // Without the replaced drafts, whose attachments then don't count against the budget below. A
  // copy counts in addition to the local draft.
  const remaining = (profile.drafts ?? []).filter(({ id }) => !replaced.includes(id));
  assertStoreBudget(
    [...remaining, ...choices.map(({ draft }) => draft)],
    'Недостаточно места для вложений черновиков. Освободите место и повторите импорт.',
  );
  // The ids of moved drafts are still in use on the service and for the recovery copies.
  const moved = [...shared, ...(profile.draftRecovery ?? [])];
  const imported: StoredDraft[] = [];
  for (const { draft, accountId = '', local, action } of choices) {
    const { accountEmail, attachments, ...text } = draft;
    // A copy stands beside the local draft with the same id, so it needs another one.
    const isTaken = action === 'copy' || moved.some(({ id }) => id === draft.id);
    // Empty unless a local draft is replaced, so copies and new drafts start without these
    // members.
    const { there, keepLocal } = action === 'replace' && local ? local : {};
    // text still holds the id from the file, which the next spread overrides if it is taken. The
    // profile's list is assigned after the loop, so it keeps the old drafts if storing an
    // attachment fails.
    imported.push({
      ...text,
      ...(isTaken && { id: randomUUID() }),
      accountId,
      // The replaced draft may be on the sync service already, where the new text has to replace it too.
      ...(there && { there }),
      ...(keepLocal && { keepLocal }),
      attachments: await store(attachments),
    });
  }
  // Newest first: for 6 October against 5 October the difference is negative, which puts the 6th
  // in front. filedDraft has refused dates that can't be parsed, as they would give NaN here.
  profile.drafts = [...imported, ...remaining].sort(
    (one, other) => Date.parse(other.updatedAt) - Date.parse(one.updatedAt),
  );
  // For a new draft and a copy the result is count 2, replaced 0 and copies 1.
  const copies = choices.filter(({ action }) => action === 'copy').length;
  return { count: choices.length, replaced: replaced.length, copies };
}

function candidateFor(profile: ProfileDocument, draft: Candidate['draft']): Candidate {
  // The address from the file is in lower case already.
  const accountId = profile.accounts.find(({ email }) => email.toLowerCase() === draft.accountEmail)?.id;
  const local = draftOf(profile, draft.id);
  // A draft whose last sending has an unknown result must keep its warning.
  const isBound = scheduleOf(profile, draft.id) ?? local?.sending;
  // The order decides: without an account the draft is unavailable, even if a local one exists or
  // is being sent.
  const status = !accountId ? 'unavailable' : isBound ? 'protected' : local ? 'conflict' : 'new';
  return { draft, accountId, local, status };
}

function previewItem({ draft, local, status }: Candidate): DraftImportItem {
  const { id, subject, accountEmail, updatedAt, attachments } = draft;
  return {
    ...{ id, subject, accountEmail, updatedAt, status },
    attachmentCount: attachments.length,
    ...(local && { localSubject: local.subject, localUpdatedAt: local.updatedAt }),
  };
}

function readChoices(choices: unknown, candidates: readonly Candidate[]): Choice[] {
  if (!Array.isArray(choices)) throw new UserError('Выберите черновики для импорта.');
  const wanted = choices.map((choice: unknown) => (isRecord(choice) ? choice : {}));
  // Refuses an empty list and repeated ids, so one call can't import the same draft twice.
  readDraftIds(wanted.map(({ id }) => id));
  return wanted.map(({ id, action }) => {
    const candidate = candidates.find(({ draft }) => draft.id === id);
    // Taking the entry from the table gives the outside value its type. The candidate is undefined
    // for an id that isn't in the file, which ends in the same error.
    const allowed = candidate && DRAFT_IMPORT_ACTIONS[candidate.status].find((known) => known === action);
    if (!allowed) throw new UserError('Выберите доступное действие для каждого черновика.');
    return { ...candidate, action: allowed };
  });
}

function assertUnchanged(profile: ProfileDocument, { draft, accountId, local, action }: Choice): void {
  const now = candidateFor(profile, draft);
  // For a new draft both local sides are undefined, so one that appeared since the preview counts
  // as a change.
  const isSame = now.accountId === accountId && sameJson(now.local, local);
  // The status is checked as well, because a draft can be scheduled after the preview while its
  // own content stays the same.
  if (!isSame || !DRAFT_IMPORT_ACTIONS[now.status].includes(action)) {
    throw new UserError('Черновики или аккаунты изменились. Откройте файл заново.');
  }
}

/** Returns the draft ids from the page without repetitions. */
function readDraftIds(value: unknown): string[] {
  const isList = Array.isArray(value) && value.length >= 1 && value.length <= MAX_TRANSFER_DRAFTS;
  // A repeated id is refused, not dropped: two equal ids make a set of 1 against a length of 2.
  if (!isList || !value.every(isDraftId) || new Set(value).size !== value.length) {
    throw new UserError(`Выберите до ${MAX_TRANSFER_DRAFTS} черновиков.`);
  }
  return value;
}
