import type { ProfileDocument } from '../../profile/profile-document.ts';
import { storeDraftSignature } from '../drafts/draft-signature.ts';
import type { StoredDraft } from '../drafts/stored-draft.ts';
import type { DraftSession } from './draft-session.ts';
import { accountOfDrafts, migratedId } from './shared-mailboxes.ts';

/**
 * What the user has begun stays on this computer when they sign out or disconnect a mailbox, among the local copies.
 * The content of files stays with the service: a copy names them, and can't be sent until each is attached again or
 * taken out.
 */
export function keepDraftCopies(profile: ProfileDocument, session: DraftSession, accountId?: string): void {
  const copies = session.drafts.flatMap(({ id, state, connectionId, updatedAt, content }): StoredDraft[] => {
    const account = accountOfDrafts(profile, connectionId, session);
    if (state !== 'draft' || !content || !account) return [];
    if (accountId !== undefined && account.id !== accountId) return [];
    const { migrationId: _, displayName: __, mailSignature, ...draft } = content;
    const signature = storeDraftSignature(profile, mailSignature);
    return [
      {
        ...draft,
        // One of its own: the draft on the service goes on under the other.
        id: migratedId(session.userId, 'copy', id),
        accountId: account.id,
        updatedAt: new Date(updatedAt).toISOString(),
        ...(signature && { mailSignature: signature }),
      },
    ];
  });
  const ids = new Set(copies.map(({ id }) => id));
  profile.draftRecovery = [...(profile.draftRecovery ?? []).filter(({ id }) => !ids.has(id)), ...copies];
}
