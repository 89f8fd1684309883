import type { OperationTable } from '../shared/bridge/operations.ts';
import { createComposePreferences } from './compose/drafts/compose-preferences.ts';
import type { DraftAttachmentStore } from './compose/drafts/draft-attachments.ts';
import { createLetterTurns } from './compose/drafts/letter-turns.ts';
import { createLocalDrafts, type LocalDraftsDependencies } from './compose/drafts/local-drafts.ts';
import { createMailSignatures } from './compose/drafts/mail-signatures.ts';
import { createLetterOperations, type LetterOperationsDependencies } from './compose/letter-operations.ts';
import {
  createScheduledMail,
  publicSchedule,
  type ScheduledMailDependencies,
} from './compose/schedule/scheduled-mail.ts';
import { createDraftTransfer } from './compose/transfer/draft-transfer.ts';
import { joinTables } from './kit/join-tables.ts';
import { createPeriodicLoop } from './kit/waiting/periodic-loop.ts';
import { createLetterTroubles } from './notices/letter-troubles.ts';
import type { ProfileDocument } from './profile/profile-document.ts';
import type { FileDialogs } from './shell/desktop-shell.ts';

export type WritingNotices = { showAdvice(notice: { title: string; body: string }): Promise<void> };

type Dependencies = Omit<LocalDraftsDependencies, 'turns' | 'sendThere'> &
  Pick<LetterOperationsDependencies, 'syncOrigin' | 'fetchImpl' | 'connectionTrouble'> & {
    dialogs: FileDialogs;
    accountsChanged: (accountId?: string) => void;
    firstAnswer: ScheduledMailDependencies['firstAnswer'];
    /** Shows a desktop notice about a letter that needs the user's attention. */
    notify: WritingNotices['showAdvice'];
  };

/** Connects everything about outgoing letters: drafts, signatures, sending and scheduling. */
export function createWriting({ notify, firstAnswer, ...dependencies }: Dependencies) {
  const { load, mutate, dialogs, accountsChanged } = dependencies;

  /** The files of a draft from the sync service may exist only there. */
  const attachmentStore: DraftAttachmentStore = {
    ...dependencies.attachmentStore,
    read: (profile, file) =>
      dependencies.attachmentStore.read(profile, file).catch(async (failure: unknown) => {
        const content = await letters.fetchFile(file);
        if (!content) throw failure;
        await mutate((changed) => dependencies.attachmentStore.write(changed, file.id, content));
        return content;
      }),
  };
  const turns = createLetterTurns();
  const localDrafts = createLocalDrafts({
    ...dependencies,
    attachmentStore,
    turns,
    sendThere: (...letter) => letters.sendThere(...letter),
  });
  const schedule = createScheduledMail({
    load,
    mutate,
    localDrafts,
    turns,
    changed: accountsChanged,
    firstAnswer,
  });
  const letters = createLetterOperations({ ...dependencies, localDrafts, schedule, turns });
  const tellOfTroubles = createLetterTroubles({ load, notify });
  const { attachments } = localDrafts;
  const listShared = async () => (await letters.sharedDrafts(await load())).drafts;
  const scheduleLoop = createPeriodicLoop(schedule.tick, 15_000);

  return {
    keepLetters: letters.keepLetters,
    async sharedDrafts(profile: ProfileDocument) {
      const shared = await letters.sharedDrafts(profile);
      tellOfTroubles([...shared.schedules, ...publicSchedule(profile)], shared.schedulingEnabled);
      return shared;
    },
    start() {
      localDrafts.start();
      scheduleLoop.start();
    },
    /** After a sleep, scheduled letters may be late. */
    resume() {
      schedule.retryNow();
      scheduleLoop.wake();
    },
    /** Resolves when no letter is being sent any more. */
    async stop() {
      scheduleLoop.stop();
      await Promise.allSettled([localDrafts.stop(), schedule.stop()]);
    },
    operations: joinTables(
      letters.operations,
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
