import type { MailReminder, ReminderNotice } from '../../shared/reminders/mail-reminder.ts';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { trackNewestRequest } from '../kit/state/newest-request.ts';
import { createStore } from '../kit/state/store.ts';
import { reminderErrorText } from './reminder-failure.ts';

const CLOCK_MS = 15_000;

export type ListedReminder = MailReminder & { syncOwner: string };
type State = {
  reminders: ListedReminder[] | undefined;
  /** The time of the last look at the list. Reminders come due without any change of the list. */
  now: number;
  isBusy: boolean;
  loadError: string;
  actionError: { key: string; text: string } | undefined;
  moved: ListedReminder | undefined;
};

/** Two services may use the same id. */
export const reminderKey = ({ syncOwner, id }: ReminderNotice) => JSON.stringify([syncOwner, id]);

/** Loads the reminders stored on this computer and those of the sync service. */
export function createReminderList(owners: readonly string[]) {
  const store = createStore<State>({
    reminders: undefined,
    now: Date.now(),
    isBusy: false,
    loadError: '',
    actionError: undefined,
    moved: undefined,
  });
  const requests = trackNewestRequest();

  /** If one of the two fails, the reminders of the other are still shown. */
  async function load(): Promise<void> {
    const isNewest = requests.begin();
    store.set({ loadError: '', actionError: undefined });
    const bridge = requireDesktopBridge();
    const answers = await Promise.allSettled(
      owners.map(async (syncOwner) =>
        (await bridge.listMailReminders({ syncOwner })).map((reminder) => ({ ...reminder, syncOwner })),
      ),
    );
    if (!isNewest()) return;
    const failed = answers.find((answer) => answer.status === 'rejected');
    store.set({
      reminders: answers.flatMap((answer) => (answer.status === 'fulfilled' ? answer.value : [])),
      loadError: failed ? reminderErrorText(failed.reason) : '',
      now: Date.now(),
    });
  }

  /** A list requested before the action would restore the former state, so it is ignored. */
  async function run(reminder: ListedReminder, action: () => Promise<unknown>): Promise<void> {
    if (store.get().isBusy) return;
    requests.outdate();
    store.set({ isBusy: true, actionError: undefined });
    try {
      await action();
    } catch (error) {
      store.set({ actionError: { key: reminderKey(reminder), text: reminderErrorText(error) } });
    }
    store.set({ isBusy: false });
  }

  function replace(reminder: ListedReminder, by: ListedReminder[]): void {
    const key = reminderKey(reminder);
    const reminders = store.get().reminders?.flatMap((other) => (reminderKey(other) === key ? by : [other]));
    store.set({ reminders, now: Date.now() });
  }

  return {
    get: store.get,
    subscribe: store.subscribe,
    load,
    /** Polls the list and updates the time until the returned function is called. */
    follow(): () => void {
      void load();
      const timer = setInterval(() => store.set({ now: Date.now() }), CLOCK_MS);
      return () => {
        clearInterval(timer);
        requests.outdate();
      };
    },

    open: (reminder: ListedReminder, onOpen: (reminder: ReminderNotice) => Promise<unknown>) =>
      run(reminder, () => onOpen({ syncOwner: reminder.syncOwner, id: reminder.id })),
    /** A due reminder is completed, an earlier one cancelled. */
    remove: (reminder: ListedReminder, isDue: boolean) =>
      run(reminder, async () => {
        const { syncOwner, id, revision } = reminder;
        const version = { syncOwner, id, revision };
        const bridge = requireDesktopBridge();
        await (isDue
          ? bridge.updateMailReminder({ ...version, completed: true })
          : bridge.deleteMailReminder(version));
        replace(reminder, []);
      }),

    chooseTime: (moved: ListedReminder | undefined) => store.set({ moved, actionError: undefined }),
    async move(reminder: ListedReminder, dueAt: string): Promise<void> {
      const { syncOwner, id, revision } = reminder;
      const changed = await requireDesktopBridge().updateMailReminder({ syncOwner, id, revision, dueAt });
      requests.outdate();
      replace(reminder, [{ ...changed, syncOwner }]);
      store.set({ moved: undefined });
    },
  };
}

export type ReminderList = ReturnType<typeof createReminderList>;
