/*
 * Offers two operations on the recovery copies in the profile: one lists them, the other turns a
 * copy back into an ordinary draft. The list leaves out letters that the session's last known
 * drafts show as sent. Restoring checks and changes the profile in one `mutate` call, and tells
 * `turns` only after that call has succeeded.
 */
import type { OperationTable } from '../../../shared/bridge/operations.ts';
import { UserError } from '../../../shared/user-error.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { storedAttachments } from '../drafts/draft-attachments.ts';
import { letterOf, type StoredDraft } from '../drafts/stored-draft.ts';
import type { DraftStorage } from './draft-storage.ts';
import { draftsConnection, migratedId } from './shared-mailboxes.ts';

/** Lists and restores the recovery copies of local drafts that have moved to the service. */
export function createDraftRecovery({ load, mutate, turns, sessions }: DraftStorage) {
  /** Returns whether the service has sent the letter since. A restored copy would be sent a second time. */
  function hasLeft(profile: ProfileDocument, { id, accountId }: StoredDraft): boolean {
    const session = sessions.select(profile);
    const connectionId = session && draftsConnection(profile, accountId, session);
    // Without a session or a connection of the account nothing can be looked up, so the copy
    // counts as unsent and stays listed.
    if (!connectionId) return false;
    // A letter that is absent from the session's drafts also gives false; only a record with the
    // state `sent` hides a copy.
    return session.drafts.get(migratedId(session.userId, connectionId, id))?.state === 'sent';
  }

  return {
    async listDraftRecovery() {
      const profile = await load();
      const { draftRecovery = [] } = profile;
      const kept = draftRecovery.filter((draft) => !hasLeft(profile, draft));
      return kept.map((draft) => {
        const { id, accountId, subject, updatedAt } = draft;
        return { id, accountId, subject, updatedAt, attachmentCount: storedAttachments(draft).length };
      });
    },

    async restoreDraftRecovery(id) {
      await mutate((profile) => {
        const { draftRecovery = [], drafts = [], accounts } = profile;
        // All three checks come before the first assignment, so a refused restore leaves both
        // lists as they were.
        const copy = draftRecovery.find((draft) => draft.id === id);
        if (!copy) throw new UserError('Локальная копия черновика недоступна.');
        if (!accounts.some((account) => account.id === copy.accountId)) {
          throw new UserError('Подключите почтовый ящик.');
        }
        if (drafts.some((draft) => draft.id === id)) {
          throw new UserError('Этот черновик уже доступен на компьютере.');
        }
        // Compares objects rather than ids, so just the copy found above is removed.
        profile.draftRecovery = draftRecovery.filter((draft) => draft !== copy);
        // `keepLocal` follows the spread, so it is true whatever `letterOf` returns.
        profile.drafts = [{ ...letterOf(copy), keepLocal: true }, ...drafts];
      });
      turns.moved(id, { id });
    },
  } satisfies Partial<OperationTable>;
}
