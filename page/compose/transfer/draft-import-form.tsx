/*
 * Takes a passphrase, has the desktop bridge open a file of drafts, and then replaces the
 * passphrase form with a review in which each available draft gets an action. The preview from the
 * bridge carries a token and the items; the same token goes into the later apply and discard
 * calls. Both steps run through the `run` of the surrounding dialog, so they share its busy state
 * and its status line. The review discards its token when it unmounts, be it after an import, for
 * another file or because the dialog was closed.
 */
import { type FormEvent, useEffect, useState } from 'react';
import { DRAFT_IMPORT_ACTIONS } from '../../../shared/compose/draft-transfer.ts';
import type {
  DraftImportAction,
  DraftImportItem,
  DraftImportPreview,
} from '../../../shared/compose/operations.ts';
import { FormButtons } from '../../kit/controls/form-buttons.tsx';
import { PASSPHRASE_MIN, PassphraseField } from '../../kit/controls/passphrase-field.tsx';
import { formatLocalDateTime } from '../../kit/format.ts';
import { requireDesktopBridge } from '../../kit/process/bridge.ts';
import { DraftSummary } from './draft-summary.tsx';
import type { TransferForm } from './transfer-form.ts';

/** Opens a file of drafts and lets the user decide about each draft. */
export function DraftImportForm(props: TransferForm) {
  const { busy, status, run, clearFailure } = props;
  const [phrase, setPhrase] = useState('');
  const [preview, setPreview] = useState<DraftImportPreview>();

  // Stands after all hooks, so that their order is the same with and without a preview.
  if (preview) {
    return (
      <DraftReview
        {...props}
        key={preview.token}
        preview={preview}
        onOtherFile={() => {
          // The failure is held by the dialog, not by the review, so a refused import would still
          // be shown above the passphrase form.
          clearFailure();
          setPreview(undefined);
        }}
      />
    );
  }

  async function submit(event: FormEvent) {
    event.preventDefault();
    // Stays null if the bridge rejects, and then the passphrase form remains in place.
    let opened: DraftImportPreview | null = null;
    await run('Открываем файл черновиков…', async () => {
      try {
        opened = await requireDesktopBridge().previewDraftImport({ passphrase: phrase });
      } finally {
        // Runs after success and failure alike: the phrase isn't kept in the state, and another
        // attempt needs it typed again.
        setPhrase('');
      }
    });
    // Set after the form is enabled again, because the focus then goes to its first control.
    if (opened) setPreview(opened);
  }

  return (
    <form onSubmit={submit}>
      <p>
        Откройте файл с другого компьютера. Перед сохранением можно выбрать нужные черновики и разрешить
        совпадения.
      </p>
      <PassphraseField value={phrase} disabled={busy} onChange={setPhrase} />
      {status}
      <FormButtons busy={busy} disabled={phrase.length < PASSPHRASE_MIN}>
        Открыть файл
      </FormButtons>
    </form>
  );
}

/** The `ref` of the review. The focused field has disappeared, so the first choice gets the focus. */
const focusFirstChoice = (form: HTMLFormElement | null) => form?.querySelector('select')?.focus();

type ReviewProps = TransferForm & { preview: DraftImportPreview; onOtherFile: () => void };

/**
 * The parent keys this component by the token, so choices made for one file can't carry over to
 * the next. The `ref` callback is a module constant; an inline function would be called again
 * after each render and pull the focus back to the first select.
 */
function DraftReview({ busy, status, run, onDone, preview, onOtherFile }: ReviewProps) {
  const { token, items } = preview;
  // A draft without an entry is skipped. Only `new` drafts start with one: items with the statuses
  // new, conflict and unavailable give a map with a single `import`, and the import button is
  // enabled at once.
  const [choices, setChoices] = useState<ReadonlyMap<string, DraftImportAction>>(
    new Map(items.flatMap(({ id, status }) => (status === 'new' ? [[id, 'import']] : []))),
  );

  // Closes the file when the form is left in any way.
  useEffect(
    () => () =>
      void requireDesktopBridge()
        .discardDraftImport(token)
        .catch(() => {}),
    [token],
  );

  // Builds a new map, because React would ignore a change inside the old one. The draft chosen
  // last moves to the end: from a, b, a choice for a gives b, a. Without an action the entry is
  // dropped, which is what the empty option does.
  function choose(id: string, action: DraftImportAction | undefined) {
    const others = [...choices].filter(([known]) => known !== id);
    setChoices(new Map(action ? [...others, [id, action]] : others));
  }

  function submit(event: FormEvent) {
    event.preventDefault();
    // A rejected call never reaches `onDone`, so the review stays mounted with its token and
    // choices, and the user can change them and try again.
    run('Сохраняем черновики…', async () => {
      const chosen = [...choices].map(([id, action]) => ({ id, action }));
      const { count, copies } = await requireDesktopBridge().applyDraftImport({ token, choices: chosen });
      onDone(`Импортировано черновиков: ${count}${copies > 0 ? `, из них копий: ${copies}` : ''}`);
    });
  }

  return (
    <form ref={focusFirstChoice} onSubmit={submit}>
      <p>Выберите, какие версии сохранить на этом компьютере.</p>
      <ul className="transfer-drafts">
        {items.map((item) => (
          <li key={item.id}>
            <span>
              <DraftSummary {...item} email={item.accountEmail} />
              {item.localUpdatedAt && (
                <small>
                  На этом ПК · {item.localSubject || 'Без темы'} · {formatLocalDateTime(item.localUpdatedAt)}
                </small>
              )}
              {NOTES[item.status] && <small>{NOTES[item.status]}</small>}
            </span>
            {item.status !== 'unavailable' && (
              <select
                aria-label={`Действие для черновика ${item.subject || item.id}`}
                value={choices.get(item.id) ?? ''}
                disabled={busy}
                onChange={({ target }) =>
                  choose(
                    item.id,
                    DRAFT_IMPORT_ACTIONS[item.status].find((action) => action === target.value),
                  )
                }
              >
                <option value="">{item.status === 'conflict' ? 'Оставить локальный' : 'Пропустить'}</option>
                {DRAFT_IMPORT_ACTIONS[item.status].map((action) => (
                  <option key={action} value={action}>
                    {ACTION_LABELS[action]}
                  </option>
                ))}
              </select>
            )}
          </li>
        ))}
      </ul>
      {status}
      <FormButtons
        busy={busy}
        disabled={choices.size === 0}
        cancel="Выбрать другой файл"
        onCancel={onOtherFile}
      >
        Импортировать
      </FormButtons>
    </form>
  );
}

type Status = DraftImportItem['status'];

const ACTION_LABELS: Record<DraftImportAction, string> = {
  import: 'Импортировать',
  replace: 'Заменить из файла',
  copy: 'Сохранить отдельную копию',
};
/**
 * Partial, because a status such as `new` needs no note. An `unavailable` draft gets its note in
 * place of a select.
 */
const NOTES: Partial<Record<Status, string>> = {
  protected: 'Этот черновик связан с отправкой.',
  unavailable: 'Сначала подключите этот почтовый аккаунт.',
};
