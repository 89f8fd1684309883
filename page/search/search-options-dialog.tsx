/*
 * The form works on its own copy of the active search's options and unread flag. Submitting turns
 * the copy back into options, hands them to applySearchOptions and closes the dialog; cancelling
 * just drops the copy. The query isn't part of the form and stays as it is.
 */
import { type FormEvent, useState } from 'react';
import { DateField } from '../kit/controls/date-field.tsx';
import { FormButtons } from '../kit/controls/form-buttons.tsx';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { Modal } from '../kit/overlays/modal.tsx';
import { type LooseSearchCriteria, savedSearchOptions } from '../model/search-criteria.ts';
import type { DialogProps } from '../workspace/dialog-props.ts';

/** Edits the search options. Nothing changes before they are applied. */
export default function SearchOptionsDialog({ workspace, onClose }: DialogProps<'searchOptions'>) {
  // Runs once on mounting, so a search that changes behind the dialog doesn't overwrite the edits.
  const [criteria, setCriteria] = useState<LooseSearchCriteria>(() => {
    const { options, unreadOnly } = workspace.view().search;
    return { folder: 'INBOX', ...options, unreadOnly };
  });
  const { from, since, until, attachmentsOnly, recentDays, unreadOnly } = criteria;
  // The days are compared as text, which follows the calendar for year-month-day values. A start
  // on the 10th with an end on the 9th of the same month is reversed; equal days pass, and so does
  // a period with one end open.
  const isReversed = Boolean(since && until && since > until);

  // Builds on the criteria of this render, so a second call in the same event would undo the
  // first. The date fields therefore set the day and clear recentDays in a single call.
  const change = (changes: Partial<LooseSearchCriteria>) => setCriteria({ ...criteria, ...changes });

  function apply(event: FormEvent) {
    event.preventDefault();
    // A reversed period keeps the dialog open and applies nothing.
    if (isReversed) return;
    workspace.search.applySearchOptions(savedSearchOptions(criteria), Boolean(unreadOnly));
    onClose();
  }

  return (
    <Modal title="Параметры поиска" onClose={onClose}>
      <form onSubmit={apply}>
        <label className="field">
          Отправитель
          <input
            value={from ?? ''}
            maxLength={320}
            placeholder="Имя или адрес"
            onChange={(event) => change({ from: event.target.value })}
          />
        </label>
        {recentDays && (
          <p className="note">Действует фильтр «За 7 дней». Укажите даты, чтобы задать другой период.</p>
        )}
        <div className="search-days">
          <DateField
            label="С даты"
            type="date"
            value={since ?? ''}
            onChange={(day) => change({ since: day, recentDays: undefined })}
          />
          <DateField
            label="До даты включительно"
            type="date"
            value={until ?? ''}
            onChange={(day) => change({ until: day, recentDays: undefined })}
          />
        </div>
        {isReversed && <InlineError>Дата начала позже даты окончания.</InlineError>}
        <div>
          <label className="check">
            <input
              type="checkbox"
              checked={Boolean(attachmentsOnly)}
              onChange={(event) => change({ attachmentsOnly: event.target.checked })}
            />
            Только с вложениями
          </label>
          <label className="check">
            <input
              type="checkbox"
              checked={Boolean(unreadOnly)}
              onChange={(event) => change({ unreadOnly: event.target.checked })}
            />
            Только непрочитанные
          </label>
        </div>
        <FormButtons disabled={isReversed} onCancel={onClose}>
          Применить
        </FormButtons>
      </form>
    </Modal>
  );
}
