import { FileText, Plus, Trash2 } from 'lucide-react';
import { useLayoutEffect, useRef, useState } from 'react';
import {
  type ComposePreferences,
  type ComposeTemplate,
  MAX_TEMPLATES,
  TEMPLATE_LENGTHS,
} from '../../shared/compose/compose-preferences.ts';
import { IconButton } from '../kit/controls/icon-button.tsx';
import { confirmStep } from '../kit/overlays/confirm.tsx';
import type { SavePreferences } from './compose-preferences.ts';
import { pasteWithAddresses } from './editor/pasted-text.ts';
import { useUnfinishedTexts } from './unfinished-texts.ts';

type Props = {
  accountId: string;
  templates: readonly ComposeTemplate[];
  busy: boolean;
  onInsert: (template: ComposeTemplate) => void;
  onSave: SavePreferences;
};

export function ComposeTemplates({ accountId, templates, busy, onInsert, onSave }: Props) {
  const { templates: unfinished, keepTemplate, dropTemplate } = useUnfinishedTexts(accountId);
  /** The template of a form in which nothing was typed yet. */
  const [begun, setBegun] = useState<ComposeTemplate>();
  const edited = begun ?? unfinished.at(-1);
  const section = useRef<HTMLElement>(null);
  /** When the panel opens, the focus goes to its first template, unless an unfinished one has taken it. */
  useLayoutEffect(() => {
    if (section.current?.contains(document.activeElement) || isInHeader()) return;
    const find = (selector: string) => section.current?.querySelector<HTMLElement>(selector);
    (find('.list-item') ?? find('button'))?.focus();
  }, []);

  function change(template: ComposeTemplate): void {
    setBegun(undefined);
    keepTemplate(template);
  }

  function end(ended: string): void {
    if (begun?.id === ended) setBegun(undefined);
    dropTemplate(ended);
  }

  function save(template: ComposeTemplate): void {
    const withTemplate = ({ templates }: ComposePreferences) => {
      const position = templates.findIndex(({ id }) => id === template.id);
      return { templates: position < 0 ? [...templates, template] : templates.with(position, template) };
    };
    onSave(withTemplate, 'Шаблон сохранён', () => end(template.id));
  }

  async function remove({ id, name }: ComposeTemplate): Promise<void> {
    if (!(await confirmStep(`Удалить шаблон «${name}»?`, { confirm: 'Удалить', destructive: true }))) return;
    const withoutTemplate = ({ templates }: ComposePreferences) => ({
      templates: templates.filter((template) => template.id !== id),
    });
    onSave(withoutTemplate, 'Шаблон удалён', () => end(id));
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
            onClick={() => setBegun({ id: crypto.randomUUID(), name: '', subject: '', text: '' })}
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
            onClick={() => setBegun(unfinished.find(({ id }) => id === template.id) ?? template)}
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
          onChange={change}
          onSave={() => save(edited)}
          onCancel={() => end(edited.id)}
        />
      )}
    </section>
  );
}

/** If the sender was changed, which loads other templates, the focus stays in the header. */
const isInHeader = () => document.activeElement?.closest('.compose-header') != null;

function focusName(field: HTMLElement | null): void {
  if (!isInHeader()) field?.focus();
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
          ref={focusName}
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
