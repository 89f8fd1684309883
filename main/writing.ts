import type { OperationTable } from '../shared/bridge/operations.ts';
import { createComposePreferences } from './compose/drafts/compose-preferences.ts';
import { createLocalDrafts, type LocalDraftsDependencies } from './compose/drafts/local-drafts.ts';
import { createMailSignatures } from './compose/drafts/mail-signatures.ts';
import { createLetterOperations } from './compose/letter-operations.ts';
import {
  createScheduledMail,
  publicSchedule,
  type ScheduledMailDependencies,
} from './compose/schedule/scheduled-mail.ts';
import type { DraftStorage } from './compose/shared-drafts/draft-storage.ts';
import { createLeavingThere, type LeavingThereDependencies } from './compose/shared-drafts/leaving-there.ts';
import { createLetterMoves } from './compose/shared-drafts/letter-moves.ts';
import { createDraftTransfer } from './compose/transfer/draft-transfer.ts';
import { joinTables } from './kit/join-tables.ts';
import { createPeriodicLoop } from './kit/waiting/periodic-loop.ts';
import { createLetterTroubles } from './notices/letter-troubles.ts';
import type { ProfileDocument } from './profile/profile-document.ts';
import type { FileDialogs } from './shell/desktop-shell.ts';

export type WritingNotices = { showAdvice(notice: { title: string; body: string }): Promise<void> };

type Dependencies = {
  storage: DraftStorage;
  mail: LocalDraftsDependencies['mail'];
  dialogs: FileDialogs;
  accountsChanged: (accountId?: string) => void;
  connectionTrouble: LeavingThereDependencies['connectionTrouble'];
  firstAnswer: ScheduledMailDependencies['firstAnswer'];
  /** Shows a desktop notice about a letter that needs the user's attention. */
  notify: WritingNotices['showAdvice'];
};

/** Connects everything about outgoing letters: drafts, signatures, sending and scheduling. */
export function createWriting(dependencies: Dependencies) {
  const { storage, mail, dialogs, accountsChanged, connectionTrouble, firstAnswer, notify } = dependencies;
  const { load, mutate, turns, attachments } = storage;
  const moves = createLetterMoves(storage);
  const leavingThere = createLeavingThere({ ...storage, moves, accountsChanged, connectionTrouble });
  const { sendDraft: sendThere } = leavingThere;
  const localDrafts = createLocalDrafts({ ...storage, mail, accountsChanged, sendThere });
  const schedule = createScheduledMail({
    load,
    mutate,
    localDrafts,
    turns,
    changed: accountsChanged,
    firstAnswer,
  });
  const letters = createLetterOperations({
    ...storage,
    moves,
    leavingThere,
    localDrafts,
    schedule,
    accountsChanged,
  });
  const tellOfTroubles = createLetterTroubles({ load, notify });
  const listShared = async () => (await letters.sharedDrafts(await load())).drafts;
  const scheduleLoop = createPeriodicLoop(schedule.tick, 15_000);

  return {
    async sharedDrafts(profile: ProfileDocument) {
      const shared = await letters.sharedDrafts(profile);
      tellOfTroubles([...shared.schedules, ...publicSchedule(profile)], shared.schedulingEnabled);
      return shared;
    },
    start() {
      localDrafts.start();
      scheduleLoop.start();
    },
    /** After a sleep or a new password, scheduled letters may be late. */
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
