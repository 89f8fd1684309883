import type { ProfileDocument } from '../../profile/profile-document.ts';
import { storeDraftSignature } from '../drafts/draft-signature.ts';
import type { StoredDraft } from '../drafts/stored-draft.ts';
import type { DraftSession } from './draft-session.ts';
import type { SharedDraftRecord } from './shared-draft.ts';
import { accountOfDrafts, migratedId } from './shared-mailboxes.ts';

/** The drafts of one mailbox, or of all, that only the service has. */
export function draftsToKeep(
  profile: ProfileDocument,
  session: DraftSession,
  accountId?: string,
): SharedDraftRecord[] {
  return session.drafts.filter(({ state, connectionId, content }) => {
    const account = accountOfDrafts(profile, connectionId, session);
    return state === 'draft' && content && account && (accountId === undefined || account.id === accountId);
  });
}

/** What the user has begun stays on this computer when they sign out or disconnect a mailbox, among the local copies. */
export function keepDraftCopies(
  profile: ProfileDocument,
  session: DraftSession,
  drafts: readonly SharedDraftRecord[],
): void {
  const copies = drafts.flatMap(({ id, connectionId, updatedAt, content }): StoredDraft[] => {
    const account = accountOfDrafts(profile, connectionId, session);
    if (!content || !account) return [];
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
