/*
 * Builds the one set of helpers that the code for drafts shares: the sessions with the service,
 * the letter attachments and the turns. The sessions come first because reading an attachment
 * falls back on them. A file that can't be read here is fetched through the session, stored in the
 * profile and then returned.
 */
import type { ProfileStore } from '../../profile/profile-document.ts';
import type { FileDialogs } from '../../shell/desktop-shell.ts';
import type { DraftAttachmentStore } from '../drafts/draft-attachments.ts';
import { createLetterTurns, type LetterTurns } from '../drafts/letter-turns.ts';
import { createLetterAttachments, type LetterAttachments } from '../sending/letter-attachments.ts';
import { createDraftSessions, type DraftSessions } from './draft-session.ts';

type Dependencies = Pick<ProfileStore, 'load' | 'mutate'> & {
  dialogs: Pick<FileDialogs, 'open'>;
  attachmentStore: DraftAttachmentStore;
  syncOrigin: string;
  fetchImpl: typeof fetch;
};

/** Where drafts are kept: on this computer and on the sync service. */
export type DraftStorage = Pick<ProfileStore, 'load' | 'mutate'> & {
  turns: LetterTurns;
  attachments: LetterAttachments;
  sessions: DraftSessions;
};

export function createDraftStorage(dependencies: Dependencies): DraftStorage {
  const { load, mutate, dialogs, attachmentStore } = dependencies;
  const sessions = createDraftSessions(dependencies);
  const attachments = createLetterAttachments({
    load,
    mutate,
    dialogs,
    attachmentStore: {
      ...attachmentStore,
      /** Some files are still only on the service. They are stored here when they are first read. */
      read: (profile, file) =>
        attachmentStore.read(profile, file).catch(async (failure: unknown) => {
          // If the service is out of reach, `fetchFile` throws its own error, which replaces
          // `failure`.
          const content = await sessions.fetchFile(file);
          // No session, or no draft that yields the file: the caller gets the first error of the
          // local store.
          if (!content) throw failure;
          // Writes to the profile that `mutate` passes in, not to the one given to `read`, which
          // may be outdated after the download.
          await mutate((changed) => attachmentStore.write(changed, file.id, content));
          return content;
        }),
    },
  });
  return { load, mutate, turns: createLetterTurns(), attachments, sessions };
}
