import type { OperationTable } from '../../../shared/bridge/operations.ts';
import { UserError } from '../../../shared/user-error.ts';
import { storedAttachments } from '../drafts/draft-attachments.ts';
import type { LettersHere } from '../drafts/local-drafts.ts';
import { letterOf } from '../drafts/stored-draft.ts';

/** The drafts of this computer as they were when they moved to the service. */
export function createDraftRecovery({ load, mutate, turns }: LettersHere) {
  return {
    async listDraftRecovery() {
      const { draftRecovery = [] } = await load();
      return draftRecovery.map((draft) => {
        const { id, accountId, subject, updatedAt } = draft;
        return { id, accountId, subject, updatedAt, attachmentCount: storedAttachments(draft).length };
      });
    },

    async restoreDraftRecovery(id) {
      await mutate((profile) => {
        const { draftRecovery = [], drafts = [], accounts } = profile;
        const copy = draftRecovery.find((draft) => draft.id === id);
        if (!copy) throw new UserError('Локальная копия черновика недоступна.');
        if (!accounts.some((account) => account.id === copy.accountId)) {
          throw new UserError('Подключите почтовый ящик.');
        }
        if (drafts.some((draft) => draft.id === id)) {
          throw new UserError('Этот черновик уже доступен на компьютере.');
        }
        profile.draftRecovery = draftRecovery.filter((draft) => draft !== copy);
        profile.drafts = [{ ...letterOf(copy), keepLocal: true }, ...drafts];
      });
      turns.moved(id, { id });
    },
  } satisfies Partial<OperationTable>;
}
