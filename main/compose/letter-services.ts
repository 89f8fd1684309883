/*
 * Builds the composer, the schedule and the shared drafts over one profile store and one set of
 * turns. The schedule is given the composer, and the shared drafts are given both. The composer in
 * turn reaches the shared drafts through callbacks, which closes the circle once construction is
 * done.
 */
import type { MailProvider } from '../mail/mail-provider.ts';
import type { ProfileStore } from '../profile/profile-document.ts';
import type { FileDialogs } from '../shell/desktop-shell.ts';
import { createComposer } from './drafts/composer.ts';
import type { DraftAttachmentStore } from './drafts/draft-attachments.ts';
import { createLetterTurns } from './drafts/letter-turns.ts';
import { createScheduledMail } from './schedule/scheduled-mail.ts';
import { createDesktopSharedDrafts } from './shared/desktop-shared-drafts.ts';
import type { SharedDraftDependencies } from './shared/shared-draft-operations.ts';

export type LetterDependencies = ProfileStore & {
  mail: Pick<MailProvider, 'readAttachments' | 'sendMessage' | 'fileSentCopy'>;
  dialogs: Pick<FileDialogs, 'open'>;
  /**
   * Its methods must be own properties, because the spread below does not copy those of a
   * prototype.
   */
  attachmentStore: DraftAttachmentStore;
  syncOrigin: string;
  fetchImpl: typeof fetch;
  accountsChanged: (accountId?: string) => void;
  connectionTrouble: SharedDraftDependencies['connectionTrouble'];
};

/** The drafts of all mailboxes, their sending and their schedule, on this computer and on the sync service. */
export function createLetterServices(dependencies: LetterDependencies) {
  const { load, mutate, mail, dialogs, syncOrigin, fetchImpl, accountsChanged } = dependencies;
  const { connectionTrouble } = dependencies;
  /** A draft that was begun on the sync service may have its files only there. */
  const attachmentStore: DraftAttachmentStore = {
    ...dependencies.attachmentStore,
    // Any local failure leads to the service. `sharedDrafts` is declared further down, so this
    // must not run before it is assigned.
    read: (profile, file) =>
      dependencies.attachmentStore.read(profile, file).catch(async (failure: unknown) => {
        const content = await sharedDrafts.fetchFile(file);
        // The caller then gets the local error, but a rejected fetch replaces it.
        if (!content) throw failure;
        // Kept under the same file id for later reads. A failed write also fails this read.
        await mutate((changed) => dependencies.attachmentStore.write(changed, file.id, content));
        return content;
      }),
  };
  const turns = createLetterTurns();
  const composer = createComposer({
    ...{ load, mutate, mail, dialogs, attachmentStore, accountsChanged, turns },
    // Passing the method itself would access `sharedDrafts` before its initialization and throw.
    sendThere: (...letter) => sharedDrafts.sendThere(...letter),
  });
  const schedule = createScheduledMail({ load, mutate, composer, turns, changed: accountsChanged });
  const sharedDrafts = createDesktopSharedDrafts({
    load,
    mutate,
    composer,
    schedule,
    turns,
    fetchImpl,
    accountsChanged,
    connectionTrouble,
    origin: syncOrigin,
  });
  return { composer, schedule, sharedDrafts };
}
