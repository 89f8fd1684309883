/*
 * Shows the scheduled letters in a modal window and lets the user move or cancel them. The dialog
 * creates the store once, follows it while it is mounted and renders again on each change; the
 * rows and the time form read the rest of the state straight from the store during that render.
 * Clicks go back to the store's methods, whose results and errors arrive as new state.
 */
import { Check, CircleX, Clock, LoaderCircle, type LucideIcon, TriangleAlert } from 'lucide-react';
import { useEffect, useState, useSyncExternalStore } from 'react';
import { needsLook, type ScheduledMailView, scheduleRowKey } from '../../../shared/compose/scheduled-mail.ts';
import { DateField } from '../../kit/controls/date-field.tsx';
import { InlineError } from '../../kit/controls/inline-error.tsx';
import { ProgressLine } from '../../kit/controls/progress-line.tsx';
import { focusField } from '../../kit/hands/focus.ts';
import { EmptyState } from '../../kit/lists/empty-state.tsx';
import { EntryRow } from '../../kit/lists/entry-row.tsx';
import { Modal } from '../../kit/overlays/modal.tsx';
import type { DialogProps } from '../../workspace/dialog-props.ts';
import {
  canChangeTime,
  createScheduledLetters,
  isOutdated,
  type ScheduledLetters,
} from './scheduled-letters.ts';
import './schedule.css';

type Status = { label: string; icon: LucideIcon; tone: string };
/**
 * The type demands an entry for each status, so a new status without a label fails the type check.
 * The tone becomes a CSS class.
 */
const SCHEDULED_STATUS_LABELS: Record<ScheduledMailView['status'], Status> = {
  pending: { label: 'Ожидает отправки', icon: Clock, tone: '' },
  sending: { label: 'Отправляется', icon: LoaderCircle, tone: 'busy' },
  attention: { label: 'Проверьте результат', icon: TriangleAlert, tone: 'bad' },
  sent: { label: 'Отправлено', icon: Check, tone: 'good' },
  rejected: { label: 'Не отправлено', icon: TriangleAlert, tone: 'bad' },
  cancelled: { label: 'Отменено', icon: CircleX, tone: '' },
};

/** Lists all scheduled letters, those on this computer and those on the sync service. */
export default function ScheduledMailDialog({ workspace, onClose }: DialogProps<'scheduled'>) {
  // The initializer runs once per mounted dialog. A store created on each render would lose the
  // open form and start the polling anew.
  const [letters] = useState(() => createScheduledLetters(workspace.refreshStateSnapshot));
  // The subscription covers the whole state, though three fields are used here. `Letter` and
  // `TimeForm` rely on this render to see `isBusy` and `form`; wrapped in `memo`, they would miss
  // typed text, as the props of `Letter` stay the same.
  const { rows, actionError, loadError } = useSyncExternalStore(letters.subscribe, letters.get);
  // `follow` returns the function that stops the polling, and the effect passes it on as its
  // cleanup.
  useEffect(() => letters.follow(), [letters]);

  return (
    <Modal
      title="Запланированные письма"
      wide
      tall
      onClose={onClose}
      footer={
        <button type="button" className="button" onClick={onClose}>
          Готово
        </button>
      }
    >
      <p className="note">
        Velmora Sync отправляет общие письма по расписанию. Локальные письма отправляются, пока Velmora Mail
        запущен.
      </p>
      {!rows && !loadError && <ProgressLine>Загружаем список…</ProgressLine>}
      {rows?.length === 0 && <EmptyState icon={Clock}>Запланированных писем пока нет.</EmptyState>}
      {rows && rows.length > 0 && (
        <ul className="entries scheduled-letters">
          {rows.map((row) => (
            <Letter key={scheduleRowKey(row)} row={row} letters={letters} />
          ))}
        </ul>
      )}
      {(actionError || loadError) && <InlineError>{actionError || loadError}</InlineError>}
    </Modal>
  );
}

/**
 * A row offers up to two actions. The time can be changed if `canChangeTime` allows it. Removal is
 * hidden during a transfer, and for a shared letter also once it is no longer pending; a local
 * letter keeps the button in every status, but disabled while sending. So a sent local letter can
 * be taken off the list, while a sent shared one has no button. Removal is worded as a return to
 * the drafts if a draft exists and the letter was not sent.
 */
function Letter({ row, letters }: { row: ScheduledMailView; letters: ScheduledLetters }) {
  const { isBusy, form, rows } = letters.get();
  const { status, subject, sendAt, note, hasDraft, shared, transferPending } = row;
  // The label keeps this tone even if the icon is replaced by the warning sign below.
  const { label, icon, tone } = SCHEDULED_STATUS_LABELS[status];
  // The letters that the sign beside "Запланировано" is about have the same sign.
  const [Icon, iconTone] = needsLook(row) ? [TriangleAlert, 'bad'] : [icon, tone];
  // The form stores a copy of the row, and each load brings new objects, so the two are matched by
  // key and not by identity.
  const isEdited = form !== undefined && scheduleRowKey(form.row) === scheduleRowKey(row);
  // Staleness blocks saving and renames the edit button, whose click then takes over the listed
  // revision without losing the typed time.
  const isStale = isEdited && isOutdated(form, rows);
  return (
    <EntryRow
      mark={<Icon className={`letter-state ${iconTone}`} aria-hidden="true" />}
      title={subject || 'Без темы'}
      detail={
        <>
          {new Date(sendAt).toLocaleString('ru-RU')} · <span className={`letter-state ${tone}`}>{label}</span>
        </>
      }
      actions={
        <>
          {canChangeTime(row) && (
            <button
              type="button"
              className="button plain"
              disabled={isBusy}
              onClick={() => letters.edit(row)}
            >
              {isStale ? 'Обновить расписание для правки' : 'Изменить время'}
            </button>
          )}
          {!transferPending && (!shared || status === 'pending') && (
            <button
              type="button"
              className="button plain"
              disabled={isBusy || status === 'sending'}
              onClick={() => letters.cancel(row)}
            >
              {status !== 'sent' && hasDraft ? 'Вернуть в черновики' : 'Убрать из списка'}
            </button>
          )}
        </>
      }
    >
      {note && <small className="letter-note">{note}</small>}
      {isEdited && <TimeForm text={form.text} isStale={isStale} letters={letters} />}
    </EntryRow>
  );
}

/**
 * The text lives in the store and not in this component, so `edit` can keep it when the letter
 * changes. A disabled submit button also stops the Enter key from submitting, so a stale or empty
 * form can't be saved that way either.
 */
function TimeForm({ text, isStale, letters }: { text: string; isStale: boolean; letters: ScheduledLetters }) {
  const { isBusy } = letters.get();
  return (
    <form
      className="panel time-form"
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and load the page anew.
        event.preventDefault();
        // The promise needs no handling here: a refused or failed save shows up as `actionError`
        // in the dialog.
        void letters.saveTime();
      }}
    >
      <DateField
        ref={focusField}
        label="Новое время отправки"
        type="datetime-local"
        required
        value={text}
        disabled={isBusy}
        onChange={letters.type}
      />
      <button type="submit" className="button primary" disabled={isBusy || isStale || text === ''}>
        Сохранить время
      </button>
      <button type="button" className="button" onClick={letters.closeForm}>
        Отмена
      </button>
      {isStale && (
        <p className="note" role="status">
          Расписание изменилось. Введённое время сохранено в форме.
        </p>
      )}
    </form>
  );
}
