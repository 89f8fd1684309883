/*
 * Keeps the list of scheduled letters and the form for a new time in one store, and carries out
 * changes through the desktop bridge. `follow` fills the list by polling, and `saveTime` and
 * `cancel` both go through `run`, which locks the store, reloads the list and then tells the owner
 * through `onChange`. The form holds its own copy of the letter; comparing that copy with the
 * latest list shows whether the letter was changed elsewhere.
 */
import { type ScheduledMailView, scheduleRowKey } from '../../../shared/compose/scheduled-mail.ts';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import { fromLocalDateTimeInput, toLocalDateTimeInput } from '../../kit/controls/local-date-time.ts';
import { requireDesktopBridge } from '../../kit/process/bridge.ts';
import { errorMessage } from '../../kit/process/error-message.ts';
import { trackNewestRequest } from '../../kit/state/newest-request.ts';
import { createStore } from '../../kit/state/store.ts';

const POLL_MS = 5_000;

/** The new time as typed, and the letter as it was when the form opened. */
type TimeForm = { row: ScheduledMailView; text: string };
type State = {
  /**
   * Undefined until a load succeeds. A failed reload leaves the last list in place and sets just
   * `loadError`.
   */
  rows: ScheduledMailView[] | undefined;
  isBusy: boolean;
  /**
   * Separate from `loadError`, because a successful poll clears that one and would wipe the
   * message of a failed action within seconds.
   */
  actionError: string;
  loadError: string;
  form: TimeForm | undefined;
};

/** The list of scheduled letters. A letter may be sent or changed elsewhere while its time is being edited. */
export function createScheduledLetters(onChange: () => Promise<unknown>) {
  const store = createStore<State>({
    rows: undefined,
    isBusy: false,
    actionError: '',
    loadError: '',
    form: undefined,
  });
  // A poll and the reload after an action may overlap; a reply that is no longer the newest must
  // not overwrite the list.
  const requests = trackNewestRequest();

  async function load(): Promise<void> {
    const isNewest = requests.begin();
    try {
      const rows = await requireDesktopBridge().listScheduledMail();
      if (isNewest()) store.set({ rows, loadError: '' });
    } catch (error) {
      if (isNewest()) store.set({ loadError: errorMessage(error) });
    }
  }

  // A failed action leaves the form open with the typed text. `load` stores its own errors, so
  // what is caught here comes from the action or from `onChange`.
  async function run(action: () => Promise<unknown>): Promise<void> {
    // No await stands between this check and the next line, so a double click can't start two
    // actions.
    if (store.get().isBusy) return;
    store.set({ isBusy: true, actionError: '' });
    try {
      await action();
      store.set({ form: undefined });
      await load();
      await onChange();
    } catch (error) {
      const isConflict = errorCode(error) === 'draft_conflict';
      const text = 'Расписание изменилось. Проверьте актуальное время в списке.';
      store.set({ actionError: isConflict ? text : errorMessage(error) });
      // The fresh list lets `isOutdated` see the new revision, which blocks saving until the user
      // takes it over with `edit`.
      if (isConflict) await load();
    } finally {
      store.set({ isBusy: false });
    }
  }

  return {
    get: store.get,
    subscribe: store.subscribe,
    /** Reloads the list regularly until the returned function is called. */
    follow(): () => void {
      void load();
      const timer = setInterval(load, POLL_MS);
      return () => {
        clearInterval(timer);
        // Without this, a reply still on its way would be stored after the caller has stopped
        // following.
        requests.outdate();
      };
    },

    /** Opens the form, or updates the letter in the open form. */
    edit(row: ScheduledMailView): void {
      const { form } = store.get();
      // For the same letter the typed text stays and just the row is replaced, so the next save
      // carries the new revision. Another letter starts from its own time.
      const isSame = form !== undefined && scheduleRowKey(form.row) === scheduleRowKey(row);
      const text = isSame ? form.text : toLocalDateTimeInput(new Date(row.sendAt));
      store.set({ form: { row, text }, actionError: '' });
    },
    type(text: string): void {
      const { form } = store.get();
      if (form) store.set({ form: { ...form, text } });
    },
    closeForm: () => store.set({ form: undefined, actionError: '' }),

    async saveTime(): Promise<void> {
      const { form, rows } = store.get();
      if (!form || isOutdated(form, rows)) return;
      const { row, text } = form;
      const { draftId, scheduleRevision } = row;
      if (scheduleRevision === undefined) return;
      // An unchanged time closes the form without a call to the bridge.
      if (text === toLocalDateTimeInput(new Date(row.sendAt))) {
        store.set({ form: undefined, actionError: '' });
        return;
      }
      await run(async () => {
        const time = fromLocalDateTimeInput(text);
        // Written as a negation so that an invalid date is refused too: its time is NaN, and each
        // comparison with NaN is false.
        if (!(time.getTime() > Date.now())) {
          throw new UserError('Выберите дату и время отправки в будущем.');
        }
        await requireDesktopBridge().rescheduleScheduledMail({
          draftId,
          sendAt: time.toISOString(),
          scheduleRevision,
          ...sharedVersion(row),
        });
      });
    },

    cancel(row: ScheduledMailView): Promise<void> {
      const version = row.shared && sharedVersion(row);
      const { draftId, scheduleRevision } = row;
      return run(() =>
        requireDesktopBridge().cancelScheduledMail(
          version ? { draftId, scheduleRevision, ...version } : draftId,
        ),
      );
    },
  };
}

export type ScheduledLetters = ReturnType<typeof createScheduledLetters>;

function sharedVersion({ operationId, revision }: ScheduledMailView) {
  // Spreading undefined adds no fields, so `saveTime` can use the result for local letters as
  // well. A revision of 0 counts as known.
  return operationId !== undefined && revision !== undefined ? { operationId, revision } : undefined;
}

/** Returns whether the letter has changed or gone since the form was opened. */
export function isOutdated({ row }: TimeForm, rows: readonly ScheduledMailView[] | undefined): boolean {
  // A form opened at schedule revision 1 is outdated once the list has the same letter at revision
  // 2.
  const now = rows?.find((entry) => scheduleRowKey(entry) === scheduleRowKey(row));
  return Boolean(
    now && (now.scheduleRevision !== row.scheduleRevision || now.status !== 'pending' || now.transferPending),
  );
}

export function canChangeTime(row: ScheduledMailView): boolean {
  // A shared letter needs its operation and revision too, since they are sent along with the new
  // time.
  const isKnown = !row.shared || sharedVersion(row) !== undefined;
  return row.status === 'pending' && !row.transferPending && row.scheduleRevision !== undefined && isKnown;
}
