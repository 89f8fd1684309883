/*
 * Shows the reminders of the mailboxes in view, split into those that are due and those still to
 * come. The outer component takes the owners from the workspace view and mounts the inner one,
 * which creates a single reminder list and redraws whenever that list changes. Rows send their
 * actions to the same list, which holds the busy flag, the errors and the reminder being moved.
 * While a reminder is being moved, a second dialog for choosing its time appears beside the first.
 */
import { AlarmClock, BellOff, CalendarClock, CircleCheck, RefreshCw } from 'lucide-react';
import { useEffect, useState, useSyncExternalStore } from 'react';
import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { ReminderNotice } from '../../shared/reminders/mail-reminder.ts';
import { LOCAL_MAIL_REMINDER_SCOPE } from '../../shared/reminders/mail-reminder.ts';
import { IconButton } from '../kit/controls/icon-button.tsx';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { ProgressLine } from '../kit/controls/progress-line.tsx';
import { dateFormat } from '../kit/date-format.ts';
import { EmptyState } from '../kit/lists/empty-state.tsx';
import { EntryRow } from '../kit/lists/entry-row.tsx';
import { Modal } from '../kit/overlays/modal.tsx';
import type { DialogProps } from '../workspace/dialog-props.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import { ReminderEditor } from './reminder-editor.tsx';
import { createReminderList, type ListedReminder, type ReminderList, reminderKey } from './reminder-list.ts';
import './reminders.css';

/**
 * Built once for the module, so that the rows share one formatter.
 */
const formatDueTime = dateFormat({ dateStyle: 'medium', timeStyle: 'short' });

/**
 * Renders nothing when no owner is in view. The joined owners serve as the key: if they change
 * from `a,b` to `a`, React mounts a new inner dialog, which is needed because its list is created
 * from the owners only on mount. Opening a letter closes the dialog only after success; a
 * rejection skips `onClose` and goes back to the caller, so the dialog stays.
 */
export default function MailRemindersDialog({ workspace, onClose }: DialogProps<'mailReminders'>) {
  const { reminderOwners, accounts } = useWorkspace().view;
  if (reminderOwners.length === 0) return null;
  return (
    <RemindersDialog
      key={reminderOwners.join()}
      owners={reminderOwners}
      accounts={accounts}
      onClose={onClose}
      onOpen={async (reminder) => {
        await workspace.reminders.openReminderMessage(reminder);
        onClose();
      }}
    />
  );
}

/**
 * What the inner dialog needs from the workspace, passed in as plain values and callbacks.
 * `owners` is read only on mount, so a caller must change the key to show other owners.
 */
type Props = {
  owners: readonly string[];
  accounts: readonly PublicMailAccount[];
  onClose: () => void;
  /** Rejects with the text to show. */
  onOpen: (reminder: ReminderNotice) => Promise<unknown>;
};

function RemindersDialog({ owners, accounts, onClose, onOpen }: Props) {
  // The initializer runs on the first render only, so the list and its state survive later
  // renders.
  const [list] = useState(() => createReminderList(owners));
  const { reminders, now, isBusy, loadError, moved } = useSyncExternalStore(list.subscribe, list.get);
  // Whatever `follow` returns becomes the effect's cleanup, so following the list ends with the
  // dialog.
  useEffect(() => list.follow(), [list]);

  // Reminders that are not loaded yet count as an empty list here; the progress line below tells
  // the two cases apart. Sorting in place is harmless because `filter` has already made a new
  // array, and the array in the store keeps its order.
  const shown = (reminders ?? [])
    .filter(({ status }) => status !== 'completed')
    .sort((one, other) => Date.parse(one.dueAt) - Date.parse(other.dueAt));
  // Either sign is enough. A reminder whose time has come by the list's `now` moves to the due
  // group even if its status doesn't say `due` yet, and one with status `due` stays there whatever
  // its time. Both groups use this one test, so a reminder is in exactly one of them, with the
  // earliest first.
  const isDue = ({ status, dueAt }: ListedReminder) => status === 'due' || Date.parse(dueAt) <= now;
  const groups = [
    { title: 'Пора проверить', due: true, entries: shown.filter(isDue) },
    { title: 'Запланировано', due: false, entries: shown.filter((reminder) => !isDue(reminder)) },
  ];

  // The list stays mounted under the time editor. The editor is keyed by the reminder, so choosing
  // another one starts it with that reminder's own subject and time. Closing it clears the choice
  // through `chooseTime(undefined)`.
  return (
    <>
      <Modal
        title="Напоминания"
        wide
        tall
        busy={isBusy}
        onClose={onClose}
        footer={
          <>
            <div className="start">
              <button type="button" className="button plain" disabled={isBusy} onClick={list.load}>
                <RefreshCw />
                Обновить
              </button>
            </div>
            <button type="button" className="button" disabled={isBusy} onClick={onClose}>
              Готово
            </button>
          </>
        }
      >
        {loadError && <InlineError>{loadError}</InlineError>}
        {!reminders && !loadError && <ProgressLine>Загружаем напоминания…</ProgressLine>}
        {reminders && !loadError && shown.length === 0 && (
          <EmptyState icon={AlarmClock}>
            Выберите «Напомнить позже» в открытом письме, чтобы вернуться к нему в нужное время.
          </EmptyState>
        )}
        {groups.map(
          ({ title, due, entries }) =>
            entries.length > 0 && (
              <section key={title} className="reminder-group" aria-label={title}>
                <h3>{title}</h3>
                <ul className="entries">
                  {entries.map((reminder) => (
                    <ReminderRow
                      key={reminderKey(reminder)}
                      reminder={reminder}
                      due={due}
                      accounts={accounts}
                      list={list}
                      onOpen={onOpen}
                    />
                  ))}
                </ul>
              </section>
            ),
        )}
      </Modal>
      {moved && (
        <ReminderEditor
          key={reminderKey(moved)}
          subject={moved.subject ?? ''}
          initialDueAt={moved.dueAt}
          onClose={() => list.chooseTime(undefined)}
          onSave={(dueAt) => list.move(moved, dueAt)}
        />
      )}
    </>
  );
}

/**
 * `due` is decided by the group the row is in, and the row doesn't work it out again.
 */
type RowProps = Pick<Props, 'accounts' | 'onOpen'> & {
  reminder: ListedReminder;
  due: boolean;
  list: ReminderList;
};

/**
 * Reads the list's state without subscribing to it. That works because the dialog subscribes and
 * draws its rows again after each change; a row used elsewhere would need its own subscription. An
 * action's error carries the key of its reminder, so it shows under that row alone.
 */
function ReminderRow({ reminder, due, accounts, list, onOpen }: RowProps) {
  const { isBusy, actionError } = list.get();
  const { syncOwner, subject, dueAt, locator } = reminder;
  // An empty subject gets the fallback too, so the button has a text to click and to read out.
  const title = subject || 'Письмо';
  // `connectionId` means different things in the two scopes. For a local reminder it is the
  // account's own id, and for any other owner it is the id of the account's cloud connection. If
  // no account matches, the address is simply left out.
  const mailbox = accounts.find(({ id, cloudConnection }) =>
    syncOwner === LOCAL_MAIL_REMINDER_SCOPE
      ? id === locator.connectionId
      : cloudConnection?.id === locator.connectionId,
  );
  // The second action depends on the group: a due reminder is marked as done, and a planned one is
  // cancelled. Both go through `list.remove`, with `due` telling them apart.
  return (
    <EntryRow
      mark={<i className={due ? 'dot reminder-dot' : 'reminder-dot'} />}
      title={
        <button
          type="button"
          className="reminder-title ellipsis"
          title={title}
          aria-label={`Открыть письмо: ${title}`}
          disabled={isBusy}
          onClick={() => list.open(reminder, onOpen)}
        >
          {title}
        </button>
      }
      detail={
        <>
          <time dateTime={dueAt}>{formatDueTime(new Date(dueAt))}</time>
          {mailbox && ` · ${mailbox.email}`}
        </>
      }
      actions={
        <>
          <IconButton
            label={`Перенести напоминание: ${title}`}
            disabled={isBusy}
            onClick={() => list.chooseTime(reminder)}
          >
            <CalendarClock />
          </IconButton>
          <IconButton
            label={`${due ? 'Отметить выполненным' : 'Отменить напоминание'}: ${title}`}
            disabled={isBusy}
            onClick={() => list.remove(reminder, due)}
          >
            {due ? <CircleCheck /> : <BellOff />}
          </IconButton>
        </>
      }
    >
      {actionError?.key === reminderKey(reminder) && <InlineError>{actionError.text}</InlineError>}
    </EntryRow>
  );
}
