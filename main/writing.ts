import type { OperationTable } from '../shared/bridge/operations.ts';
import { createComposePreferences } from './compose/drafts/compose-preferences.ts';
import { createComposer } from './compose/drafts/composer.ts';
import type { DraftAttachmentStore } from './compose/drafts/draft-attachments.ts';
import { createMailSignatures } from './compose/drafts/mail-signatures.ts';
import { createScheduledMail } from './compose/schedule/scheduled-mail.ts';
import { createDesktopSharedDrafts } from './compose/shared/desktop-shared-drafts.ts';
import { createDraftExport } from './compose/transfer/draft-export.ts';
import { createDraftImport } from './compose/transfer/draft-import.ts';
import { mailError } from './kit/mail-error.ts';
import { createPeriodicLoop } from './kit/periodic-loop.ts';
import type { MailProvider } from './mail/mail-provider.ts';
import { createLetterTroubles } from './notices/letter-troubles.ts';
import type { ProfileDocument, ProfileStore } from './profile/profile-document.ts';
import { accountSenderDisplayName } from './settings/sender-names.ts';
import type { FileDialogs } from './shell/desktop-shell.ts';

export type WritingNotices = { showAdvice(notice: { title: string; body: string }): Promise<void> };

type Dependencies = ProfileStore & {
  mail: Pick<MailProvider, 'readAttachments' | 'sendMessage' | 'fileSentCopy'>;
  dialogs: FileDialogs;
  attachmentStore: DraftAttachmentStore;
  syncOrigin: string;
  fetchImpl: typeof fetch;
  accountsChanged: (accountId?: string) => void;
  /** Shows what needs the user's look on the desktop. */
  notify: WritingNotices['showAdvice'];
};

/** Letters on their way out: drafts and what they are written with, the sending and its schedule. */
export function createWriting(dependencies: Dependencies) {
  const { load, mutate, mail, dialogs, attachmentStore, syncOrigin, fetchImpl } = dependencies;
  const { accountsChanged, notify } = dependencies;

  const troubles = createLetterTroubles({ load, notify });
  const composer = createComposer({ load, mutate, mail, dialogs, attachmentStore });
  const schedule = createScheduledMail({
    load,
    mutate,
    describeError: mailError,
    send: composer.sendScheduled,
    isSending: composer.isSending,
    changed: accountsChanged,
    onTrouble: troubles.tell,
    senderDisplayName(profile, accountId) {
      const account = profile.accounts.find(({ id }) => id === accountId);
      if (!account?.cloudConnection) return undefined;
      return accountSenderDisplayName(profile, accountId) ?? account.displayName;
    },
  });
  const scheduleLoop = createPeriodicLoop(schedule.tick, 15_000);
  const sharedDrafts = createDesktopSharedDrafts({
    load,
    mutate,
    composer,
    schedule,
    fetchImpl,
    accountsChanged,
    origin: syncOrigin,
  });

  return {
    sharedDrafts: {
      ...sharedDrafts,
      async state(profile: ProfileDocument) {
        const state = await sharedDrafts.state(profile);
        troubles.follow(state);
        return state;
      },
    },
    start() {
      composer.start();
      scheduleLoop.start();
    },
    /** The computer was asleep, and letters may be late. */
    resume() {
      schedule.retryNow();
      scheduleLoop.wake();
    },
    /** Settles when no letter is on its way any more. */
    async stop() {
      scheduleLoop.stop();
      await Promise.allSettled([composer.stop(), schedule.stop()]);
    },
    operations: {
      ...composer.operations,
      ...schedule.operations,
      // Drafts and schedules of mailboxes that are connected for all devices are kept elsewhere.
      ...sharedDrafts.operations,
      ...createDraftExport({ load, dialogs, attachmentStore }),
      ...createDraftImport({ load, mutate, dialogs, attachmentStore }),
      ...createComposePreferences({ load, mutate }),
      ...createMailSignatures({ load, mutate }),
    } satisfies Partial<OperationTable>,
  };
}
