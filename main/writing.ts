import type { OperationTable } from '../shared/bridge/operations.ts';
import { createComposePreferences } from './compose/drafts/compose-preferences.ts';
import { type ComposerDependencies, createComposer } from './compose/drafts/composer.ts';
import type { DraftAttachmentStore } from './compose/drafts/draft-attachments.ts';
import { createLetterTurns } from './compose/drafts/letter-turns.ts';
import { createMailSignatures } from './compose/drafts/mail-signatures.ts';
import { createScheduledMail, publicSchedule } from './compose/schedule/scheduled-mail.ts';
import {
  createDesktopSharedDrafts,
  type SharedDraftsDependencies,
} from './compose/shared/desktop-shared-drafts.ts';
import { createDraftTransfer } from './compose/transfer/draft-transfer.ts';
import { joinTables } from './kit/join-tables.ts';
import { createPeriodicLoop } from './kit/periodic-loop.ts';
import { createLetterTroubles } from './notices/letter-troubles.ts';
import type { ProfileDocument } from './profile/profile-document.ts';
import type { FileDialogs } from './shell/desktop-shell.ts';

export type WritingNotices = { showAdvice(notice: { title: string; body: string }): Promise<void> };

type Dependencies = Omit<ComposerDependencies, 'turns' | 'sendThere' | 'now'> &
  Pick<SharedDraftsDependencies, 'syncOrigin' | 'fetchImpl' | 'connectionTrouble'> & {
    dialogs: FileDialogs;
    accountsChanged: (accountId?: string) => void;
    /** Shows what needs the user's look on the desktop. */
    notify: WritingNotices['showAdvice'];
  };

/** Letters on their way out: drafts and what they are written with, the sending and its schedule. */
export function createWriting({ notify, ...dependencies }: Dependencies) {
  const { load, mutate, dialogs, accountsChanged } = dependencies;

  /** A draft that was begun on the sync service may have its files only there. */
  const attachmentStore: DraftAttachmentStore = {
    ...dependencies.attachmentStore,
    read: (profile, file) =>
      dependencies.attachmentStore.read(profile, file).catch(async (failure: unknown) => {
        const content = await sharedDrafts.fetchFile(file);
        if (!content) throw failure;
        await mutate((changed) => dependencies.attachmentStore.write(changed, file.id, content));
        return content;
      }),
  };
  const turns = createLetterTurns();
  const composer = createComposer({
    ...dependencies,
    attachmentStore,
    turns,
    sendThere: (...letter) => sharedDrafts.sendThere(...letter),
  });
  const schedule = createScheduledMail({ load, mutate, composer, turns, changed: accountsChanged });
  const sharedDrafts = createDesktopSharedDrafts({ ...dependencies, composer, schedule, turns });
  const tellOfTroubles = createLetterTroubles({ load, notify });
  const { attachments } = composer;
  const listShared = async () => (await sharedDrafts.state(await load())).drafts;
  const scheduleLoop = createPeriodicLoop(schedule.tick, 15_000);

  return {
    sharedDrafts: {
      ...sharedDrafts,
      async state(profile: ProfileDocument) {
        const state = await sharedDrafts.state(profile);
        tellOfTroubles([...state.schedules, ...publicSchedule(profile)], state.schedulingEnabled);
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
    operations: joinTables(
      sharedDrafts.operations,
      {
        selectAttachments: attachments.select,
        releaseAttachments: async (ids: string[]) => attachments.release(ids),
      },
      createDraftTransfer({ load, dialogs, attachments, listShared }),
      createComposePreferences({ load, mutate }),
      createMailSignatures({ load, mutate }),
    ) satisfies Partial<OperationTable>,
  };
}
