import { Plus, Trash2 } from 'lucide-react';
import { Fragment, useEffect, useRef, useState } from 'react';
import type { PublicMailAccount } from '../../../shared/accounts/account.ts';
import {
  MAX_SIGNATURE_BLOCKS,
  MAX_SIGNATURE_IMAGES,
  MAX_SIGNATURE_TEMPLATES,
  type RevisedSignatureSettings,
  SIGNATURE_LENGTHS,
  SIGNATURE_VARIABLES,
  type SignatureBlock,
  type SignatureTemplate,
} from '../../../shared/compose/signature.ts';
import { confirmStep } from '../../kit/confirm.tsx';
import { IconButton } from '../../kit/icon-button.tsx';
import { SignatureBlockFields } from './signature-block-fields.tsx';
import { encodeBase64, shrinkSignatureImage } from './signature-image.ts';
import { SignaturePreview } from './signature-preview.tsx';
import { TemplateOptions } from './signature-select.tsx';
import { renderSignatureTemplate, signatureFields } from './signature-template.ts';

const MAX_IMAGE_FILE_BYTES = 8 * 1024 * 1024;

type Props = {
  settings: RevisedSignatureSettings;
  account: PublicMailAccount;
  /** Runs something that the whole editor waits for. */
  run: (action: () => Promise<unknown>) => void;
  onChange: (change: (settings: RevisedSignatureSettings) => RevisedSignatureSettings) => void;
};

/** The list of signature templates and the parts of the selected one. */
export function SignatureTemplateEditor({ settings, account, run, onChange }: Props) {
  const { templates } = settings;
  const [selectedId, setSelectedId] = useState(templates[0]?.id);
  const selected = templates.find(({ id }) => id === selectedId);

  const change = (id: string, edit: (template: SignatureTemplate) => SignatureTemplate) =>
    onChange((current) => ({
      ...current,
      templates: current.templates.map((template) => (template.id === id ? edit(template) : template)),
    }));

  function add(): void {
    const id = crypto.randomUUID();
    const template: SignatureTemplate = {
      id,
      name: '',
      blocks: [{ type: 'text', text: '', style: 'normal' }],
    };
    onChange((current) => ({ ...current, templates: [...current.templates, template] }));
    setSelectedId(id);
  }

  async function remove({ id, name }: SignatureTemplate): Promise<void> {
    if (!(await confirmStep(`Удалить шаблон подписи «${name}»?`, { confirm: 'Удалить', destructive: true })))
      return;
    onChange((current) => withoutTemplate(current, id));
    setSelectedId(templates.find((template) => template.id !== id)?.id);
  }

  return (
    <section aria-label="Шаблоны подписей">
      <header>
        <h4>Шаблоны подписей</h4>
        <button
          type="button"
          className="button plain"
          disabled={templates.length >= MAX_SIGNATURE_TEMPLATES}
          onClick={add}
        >
          <Plus />
          Новая подпись
        </button>
      </header>
      <div className="template-row">
        <select
          aria-label="Шаблон подписи"
          value={selectedId ?? ''}
          disabled={templates.length === 0}
          onChange={({ target }) => setSelectedId(target.value)}
        >
          {templates.length === 0 && <option value="">Шаблонов пока нет</option>}
          <TemplateOptions templates={templates} />
        </select>
        {selected && (
          <IconButton label="Удалить шаблон подписи" className="danger" onClick={() => remove(selected)}>
            <Trash2 />
          </IconButton>
        )}
      </div>
      {selected && (
        <>
          <TemplateForm
            key={selected.id}
            template={selected}
            run={run}
            onChange={(edit) => change(selected.id, edit)}
          />
          <section aria-label="Предпросмотр шаблона" className="template-preview">
            <p className="note">Предпросмотр для {account.email}</p>
            <SignaturePreview
              blocks={renderSignatureTemplate(selected, account, signatureFields(settings, account.id))}
            />
          </section>
        </>
      )}
    </section>
  );
}

/** Accounts that chose the template inherit again, and groups lose it. */
function withoutTemplate(settings: RevisedSignatureSettings, id: string): RevisedSignatureSettings {
  const accounts = Object.entries(settings.accounts).map(([accountId, { templateId, ...fields }]) => [
    accountId,
    templateId === undefined || templateId === id ? fields : { ...fields, templateId },
  ]);
  return {
    ...settings,
    templates: settings.templates.filter((template) => template.id !== id),
    accounts: Object.fromEntries(accounts),
    groups: Object.fromEntries(Object.entries(settings.groups).filter(([, chosen]) => chosen !== id)),
  };
}

type TemplateFormProps = {
  template: SignatureTemplate;
  run: Props['run'];
  onChange: (edit: (template: SignatureTemplate) => SignatureTemplate) => void;
};

function TemplateForm({ template, run, onChange }: TemplateFormProps) {
  const { name, blocks } = template;
  const isFull = blocks.length >= MAX_SIGNATURE_BLOCKS;
  const images = blocks.filter(({ type }) => type === 'image').length;
  const nameField = useRef<HTMLInputElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a new signature begins without a name
  useEffect(() => {
    if (name === '') nameField.current?.focus();
  }, []);
  const append = (block: SignatureBlock) =>
    onChange((current) => ({ ...current, blocks: [...current.blocks, block] }));

  async function addPicture(file: File): Promise<void> {
    const { type } = file;
    if ((type !== 'image/png' && type !== 'image/jpeg') || file.size > MAX_IMAGE_FILE_BYTES) {
      throw new Error('Выберите изображение PNG или JPEG размером до 8 МБ.');
    }
    const content = encodeBase64(await shrinkSignatureImage(file, type));
    append({ type: 'image', mimeType: type, content, alt: '' });
  }

  return (
    <>
      <label className="field">
        Название подписи
        <input
          ref={nameField}
          maxLength={SIGNATURE_LENGTHS.name}
          value={name}
          onChange={({ target }) => onChange((current) => ({ ...current, name: target.value }))}
        />
      </label>
      <p className="note">
        Переменные для текста и ссылок
        {SIGNATURE_VARIABLES.map((variable) => (
          <Fragment key={variable}>
            {' '}
            <code>{`{{${variable}}}`}</code>
          </Fragment>
        ))}
      </p>
      {blocks.map((block, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the blocks of a signature have nothing but their place
        <div key={index} className="signature-block">
          <SignatureBlockFields
            block={block}
            onChange={(changed) =>
              onChange((current) => ({ ...current, blocks: current.blocks.with(index, changed) }))
            }
          />
          <IconButton
            label={`Удалить блок ${index + 1}`}
            className="danger"
            onClick={() =>
              onChange((current) => ({ ...current, blocks: current.blocks.toSpliced(index, 1) }))
            }
          >
            <Trash2 />
          </IconButton>
        </div>
      ))}
      <div className="option-buttons">
        <button
          type="button"
          className="button"
          disabled={isFull}
          onClick={() => append({ type: 'text', text: '', style: 'normal' })}
        >
          Добавить текст
        </button>
        <button
          type="button"
          className="button"
          disabled={isFull}
          onClick={() => append({ type: 'link', text: '', href: '' })}
        >
          Добавить ссылку
        </button>
        <label className="button file-button">
          Фото или логотип
          <input
            type="file"
            className="visually-hidden"
            accept="image/png,image/jpeg"
            disabled={isFull || images >= MAX_SIGNATURE_IMAGES}
            onChange={({ target }) => {
              const file = target.files?.[0];
              // The same file can be chosen again.
              target.value = '';
              if (file) run(() => addPicture(file));
            }}
          />
        </label>
      </div>
    </>
  );
}
