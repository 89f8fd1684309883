import { FileText, Plus, Trash2 } from 'lucide-react';
import { useLayoutEffect, useRef, useState } from 'react';
import {
  type ComposeTemplate,
  MAX_TEMPLATES,
  TEMPLATE_LENGTHS,
} from '../../shared/compose/compose-preferences.ts';
import { IconButton } from '../kit/controls/icon-button.tsx';
import { focusField } from '../kit/hands/focus.ts';
import { confirmStep } from '../kit/overlays/confirm.tsx';
import { pasteWithAddresses } from './editor/pasted-text.ts';

type Props = {
  templates: readonly ComposeTemplate[];
  busy: boolean;
  onInsert: (template: ComposeTemplate) => void;
  /** Saves the whole list; `settle` runs after that has succeeded. */
  onSave: (templates: ComposeTemplate[], done: string, settle: () => void) => void;
};

export function ComposeTemplates({ templates, busy, onInsert, onSave }: Props) {
  const [edited, setEdited] = useState<ComposeTemplate>();
  const section = useRef<HTMLElement>(null);
  /** When the panel opens, the focus goes to its first template. */
  useLayoutEffect(() => {
    // If the sender was changed, which loads other templates, the focus stays in the header.
    if (document.activeElement?.closest('.compose-header')) return;
    const find = (selector: string) => section.current?.querySelector<HTMLElement>(selector);
    (find('.list-item') ?? find('button'))?.focus();
  }, []);

  function save(template: ComposeTemplate): void {
    const position = templates.findIndex(({ id }) => id === template.id);
    const changed = position < 0 ? [...templates, template] : templates.with(position, template);
    onSave(changed, 'Шаблон сохранён', () => setEdited(undefined));
  }

  async function remove({ id, name }: ComposeTemplate): Promise<void> {
    if (!(await confirmStep(`Удалить шаблон «${name}»?`, { confirm: 'Удалить', destructive: true }))) return;
    const rest = templates.filter((template) => template.id !== id);
    onSave(rest, 'Шаблон удалён', () => edited?.id === id && setEdited(undefined));
  }

  return (
    <section ref={section} aria-label="Шаблоны писем">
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
            onClick={() => onInsert(template)}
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
            onClick={() => remove(template)}
          >
            <Trash2 />
          </IconButton>
        </div>
      ))}
      {edited && (
        <TemplateFields
          key={edited.id}
          template={edited}
          busy={busy}
          onChange={setEdited}
          onSave={() => save(edited)}
          onCancel={() => setEdited(undefined)}
        />
      )}
    </section>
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
          ref={focusField}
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
          onPaste={pasteWithAddresses}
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
