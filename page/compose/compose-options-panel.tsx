import { FileText, Plus, Trash2 } from 'lucide-react';
import { useState } from 'react';
import {
  type ComposePreferences,
  type ComposeTemplate,
  MAX_PLAIN_SIGNATURE_LENGTH,
  MAX_TEMPLATES,
  TEMPLATE_LENGTHS,
} from '../../shared/compose/compose-preferences.ts';
import { requireDesktopBridge } from '../kit/bridge.ts';
import { confirmStep } from '../kit/confirm.tsx';
import { IconButton } from '../kit/icon-button.tsx';
import { InlineError } from '../kit/inline-error.tsx';
import { useSingleAction } from '../kit/single-action.ts';

type Props = {
  preferences: ComposePreferences;
  onPreferences: (preferences: ComposePreferences) => void;
  onInsertTemplate: (template: ComposeTemplate) => void;
  onInsertSignature: (signature: string) => void;
};

/** The account's templates, its plain signature and the addresses it remembers. */
export function ComposeOptionsPanel(props: Props) {
  const { preferences, onPreferences, onInsertTemplate, onInsertSignature } = props;
  const { accountId, templates, recipients } = preferences;
  const [signature, setSignature] = useState(preferences.signature);
  const [edited, setEdited] = useState<ComposeTemplate>();
  const [status, setStatus] = useState('');
  const { busy, failure, run } = useSingleAction();

  const change = (operation: () => Promise<ComposePreferences>, done: string, settle = () => {}) =>
    run(async () => {
      setStatus('');
      onPreferences(await operation());
      settle();
      setStatus(done);
    });
  /** What is only being typed elsewhere in the panel is not saved along. */
  const save = (changes: Partial<ComposePreferences>, done: string, settle?: () => void) =>
    change(() => requireDesktopBridge().saveComposePreferences({ ...preferences, ...changes }), done, settle);

  function saveTemplate(template: ComposeTemplate): void {
    const position = templates.findIndex(({ id }) => id === template.id);
    const changed = position < 0 ? [...templates, template] : templates.with(position, template);
    void save({ templates: changed }, 'Шаблон сохранён', () => setEdited(undefined));
  }

  async function removeTemplate({ id, name }: ComposeTemplate): Promise<void> {
    if (!(await confirmStep(`Удалить шаблон «${name}»?`, { confirm: 'Удалить', destructive: true }))) return;
    const rest = templates.filter((template) => template.id !== id);
    void save({ templates: rest }, 'Шаблон удалён', () => edited?.id === id && setEdited(undefined));
  }

  return (
    <div className="compose-options">
      <section aria-label="Шаблоны писем">
        <header>
          <h3>Шаблоны</h3>
          {!edited && (
            <button
              type="button"
              className="button plain"
              disabled={busy || templates.length >= MAX_TEMPLATES}
              onClick={() => setEdited({ id: crypto.randomUUID(), name: '', subject: '', text: '' })}
            >
              <Plus />
              Добавить
            </button>
          )}
        </header>
        {templates.map((template) => (
          <div key={template.id} className="template-row">
            <button
              type="button"
              className="list-item"
              aria-label={`Вставить шаблон ${template.name}`}
              disabled={busy}
              onClick={() => onInsertTemplate(template)}
            >
              <FileText />
              <span className="ellipsis">{template.name}</span>
            </button>
            <button
              type="button"
              className="button plain"
              aria-label={`Изменить шаблон ${template.name}`}
              disabled={busy}
              onClick={() => setEdited(template)}
            >
              Изменить
            </button>
            <IconButton
              label={`Удалить шаблон ${template.name}`}
              className="danger"
              disabled={busy}
              onClick={() => removeTemplate(template)}
            >
              <Trash2 />
            </IconButton>
          </div>
        ))}
        {edited && (
          <TemplateFields
            template={edited}
            busy={busy}
            onChange={setEdited}
            onSave={() => saveTemplate(edited)}
            onCancel={() => setEdited(undefined)}
          />
        )}
      </section>

      <section aria-label="Подпись аккаунта">
        <label className="field">
          Подпись аккаунта
          <textarea
            rows={3}
            maxLength={MAX_PLAIN_SIGNATURE_LENGTH}
            value={signature}
            disabled={busy}
            onChange={(event) => setSignature(event.target.value)}
          />
        </label>
        <div className="option-buttons">
          <button
            type="button"
            className="button"
            disabled={busy || signature.trim() === preferences.signature}
            onClick={() => save({ signature }, 'Подпись сохранена')}
          >
            Сохранить подпись
          </button>
          <button
            type="button"
            className="button"
            disabled={busy || preferences.signature === ''}
            onClick={() => onInsertSignature(preferences.signature)}
          >
            Вставить подпись
          </button>
        </div>
      </section>

      <section aria-label="История адресатов">
        <header>
          <h3>История адресатов</h3>
          <button
            type="button"
            className="button plain"
            disabled={busy || recipients.length === 0}
            onClick={() =>
              change(
                () => requireDesktopBridge().clearRecipientHistory(accountId),
                'История адресатов очищена',
              )
            }
          >
            Очистить историю
          </button>
        </header>
        <p className="note">
          Для подсказок используются адреса, на которые этот аккаунт уже отправлял письма.
        </p>
      </section>
      {failure && <InlineError>{failure}</InlineError>}
      {status && (
        <p role="status" className="note">
          {status}
        </p>
      )}
    </div>
  );
}

type TemplateFieldsProps = {
  template: ComposeTemplate;
  busy: boolean;
  onChange: (template: ComposeTemplate) => void;
  onSave: () => void;
  onCancel: () => void;
};

function TemplateFields({ template, busy, onChange, onSave, onCancel }: TemplateFieldsProps) {
  return (
    <fieldset className="template-fields" disabled={busy}>
      <label className="field">
        Название шаблона
        <input
          maxLength={TEMPLATE_LENGTHS.name}
          value={template.name}
          onChange={(event) => onChange({ ...template, name: event.target.value })}
        />
      </label>
      <label className="field">
        Тема шаблона
        <input
          maxLength={TEMPLATE_LENGTHS.subject}
          value={template.subject}
          onChange={(event) => onChange({ ...template, subject: event.target.value })}
        />
      </label>
      <label className="field">
        Текст шаблона
        <textarea
          rows={3}
          maxLength={TEMPLATE_LENGTHS.text}
          value={template.text}
          onChange={(event) => onChange({ ...template, text: event.target.value })}
        />
      </label>
      <div className="option-buttons">
        <button
          type="button"
          className="button primary"
          disabled={template.name.trim() === ''}
          onClick={onSave}
        >
          Сохранить шаблон
        </button>
        <button type="button" className="button" onClick={onCancel}>
          Отменить
        </button>
      </div>
    </fieldset>
  );
}
