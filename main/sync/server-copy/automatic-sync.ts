import type { OperationTable } from '../../../shared/bridge/operations.ts';
import { UserError } from '../../../shared/user-error.ts';
import { waitAtMost } from '../../kit/waiting/wait-at-most.ts';
import { changeIf } from '../../profile/change-if.ts';
import type { AccountSyncContext } from '../account-sync-context.ts';
import { createOneRun } from '../one-run.ts';
import { syncFailure } from '../service/sync-failures.ts';
import { checkSession } from '../session/session-keeper.ts';
import { AUTO_INTERVAL_MS, createSyncAttempt } from './sync-attempt.ts';

const MAILBOX_SYNC_WAIT_MS = 3_000;

export function createAutomaticSync(context: AccountSyncContext, runEnded: () => void) {
  const { mutate, usableSession } = context;
  let returnedAt = Number.NEGATIVE_INFINITY;
  const { run: runAuto, pending } = createOneRun(createSyncAttempt(context), runEnded);
  const ended = async () => pending()?.catch(() => {});

  return {
    run: runAuto,
    isRunning: () => pending() !== undefined,

    /** Publishes a mailbox that was just saved, and waits only briefly for a slow service. */
    async syncMailboxChanges(): Promise<void> {
      // The running sync may have started before the mailbox was saved.
      const done = ended()
        .then(() => runAuto())
        .catch(() => {});
      await waitAtMost(MAILBOX_SYNC_WAIT_MS, done);
    },

    /** Retries a failed run at once when the service answers again. */
    async serviceReturned(): Promise<void> {
      await ended();
      const hasFailed = await changeIf(mutate, ({ sync }) => {
        if (sync?.auto?.retryAt === undefined) return false;
        delete sync.auto.retryAt;
        return true;
      });
      // An unstable service must not cause a run at every return.
      if (!hasFailed || performance.now() - returnedAt < AUTO_INTERVAL_MS) return;
      returnedAt = performance.now();
      await runAuto();
    },

    operations: {
      async syncConfigureAuto({ enabled }) {
        if (typeof enabled !== 'boolean') {
          throw new UserError('Некорректная настройка автоматической синхронизации.');
        }
        if (!enabled) {
          await mutate(({ sync }) => void delete sync?.auto);
          return;
        }
        const session = await usableSession({ requireDataKey: true });
        await mutate(({ sync }) => {
          checkSession(sync, session);
          if (sync?.revision !== session.revision) throw syncFailure('AUTO_SYNC_INTERRUPTED');
          Object.assign(sync ?? {}, { auto: { status: 'ready' } });
        });
        await runAuto(true);
      },
    } satisfies Partial<OperationTable>,
  };
}
