/*
 * Gathers chosen drafts with their files and the address of their account, and writes them into
 * one archive under a passphrase. Ids and passphrase are checked before the profile is loaded, and
 * all drafts are gathered before the user is asked for a place. One flag per created export lets a
 * single run through at a time.
 */
import type { OperationTable } from '../../../shared/bridge/operations.ts';
import { MAX_TRANSFER_DRAFTS } from '../../../shared/compose/draft-transfer.ts';
import { assertPassphrase } from '../../../shared/passphrase.ts';
import { UserError } from '../../../shared/user-error.ts';
import type { ProfileStore } from '../../profile/profile-document.ts';
import type { FileDialogs } from '../../shell/desktop-shell.ts';
import { attachmentKey } from '../drafts/draft-attachments.ts';
import { publicDraft, scheduledDraft } from '../drafts/stored-draft.ts';
import type { LetterAttachments } from '../sending/letter-attachments.ts';
import { isDraftId, writeDraftArchive } from './draft-file.ts';

export const DRAFT_FILE_FILTERS = [
  { name: 'Зашифрованные черновики Velmora', extensions: ['velmora-drafts'] },
];

type Dependencies = Pick<ProfileStore, 'load'> & {
  dialogs: Pick<FileDialogs, 'save'>;
  attachments: Pick<LetterAttachments, 'ofDraft'>;
};

/** Takes drafts of this computer along in an encrypted file. */
export function createDraftExport({ load, dialogs, attachments }: Dependencies) {
  let isRunning = false;

  return {
    async exportDraftArchive({ draftIds, passphrase }) {
      if (isRunning) throw new UserError('Дождитесь окончания экспорта.');
      const ids = readDraftIds(draftIds);
      assertPassphrase(passphrase);
      // Raised only after the checks, so refused input doesn't block the next try. Nothing is
      // awaited since the flag was read, so two calls can't both get here.
      isRunning = true;
      try {
        const profile = await load();
        const drafts = ids.map((id) => {
          const draft = profile.drafts?.find((known) => known.id === id);
          const account = profile.accounts.find((known) => known.id === draft?.accountId);
          // One draft that is gone, has no account or is scheduled stops the whole export, before
          // any dialog opens.
          if (!draft || !account || scheduledDraft(profile, id)) {
            throw new UserError('Обновите список доступных черновиков.');
          }
          const files = attachments.ofDraft(draft);
          return { ...publicDraft(draft, profile), accountEmail: account.email, attachments: files };
        });
        // Without it nothing can be exported, wherever the user would have it.
        if (drafts.some((draft) => draft.attachments.length > 0)) attachmentKey(profile).fill(0);
        const path = await dialogs.save({
          title: 'Экспортировать черновики',
          defaultName: 'Velmora Mail.velmora-drafts',
          filters: DRAFT_FILE_FILTERS,
        });
        // A cancelled dialog gives no path: nothing is written, and the answer is false.
        if (path) await writeDraftArchive(path, passphrase, drafts);
        return Boolean(path);
      } finally {
        // Also reached after a failure, or every later export would be refused.
        isRunning = false;
      }
    },
  } satisfies Partial<OperationTable>;
}

/** The drafts that the page names, each once. */
export function readDraftIds(value: unknown): string[] {
  const isList = Array.isArray(value) && value.length >= 1 && value.length <= MAX_TRANSFER_DRAFTS;
  // Duplicates are refused, not merged: two equal ids make a set of 1 against a length of 2.
  if (!isList || !value.every(isDraftId) || new Set(value).size !== value.length) {
    throw new UserError(`Выберите до ${MAX_TRANSFER_DRAFTS} черновиков.`);
  }
  return value;
}
