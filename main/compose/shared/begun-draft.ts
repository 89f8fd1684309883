import type { DraftInput } from '../../../shared/compose/draft.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import type { BegunDraft } from '../drafts/composer.ts';
import type { DraftSession } from './draft-session.ts';
import { sharedId } from './shared-draft-operations.ts';
import { draftsConnection } from './shared-mailboxes.ts';

/** What the service has of a draft that is written on here. A copy is written on its original, which keeps its text. */
export function begunDraft(
  profile: ProfileDocument,
  session: DraftSession,
  { id, revision = 0, accountId, attachmentIds, copyFrom }: DraftInput & { id: string },
  writings: readonly string[],
): BegunDraft {
  const continues = {
    id: sharedId(profile, session, copyFrom?.id ?? id),
    revision: copyFrom ? 0 : revision,
  };
  const known = session.drafts.find((draft) => draft.id === continues.id);
  const connectionId = known?.connectionId ?? draftsConnection(profile, accountId, session);
  const copies = [session.client.unansweredWriting(continues.id) ?? [], writings].flat();
  return {
    // The list may be older or newer than what the user sees.
    attachments:
      attachmentIds?.flatMap((file) => session.client.namedFile(file) ?? []) ??
      known?.content?.attachments ??
      [],
    continues,
    ...(connectionId !== undefined && { connectionId }),
    ...(copies.length > 0 && !copyFrom && { copies }),
  };
}
