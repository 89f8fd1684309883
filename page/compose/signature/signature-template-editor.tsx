/*
 * Shows the list of signature templates with buttons to add and remove them, the form for the
 * selected one and a preview filled in for the given account. The settings and the selected id
 * belong to the parent: edits go up as functions from the current settings to new ones, and the
 * preview is rendered again from what comes back. Removing a template also clears the references
 * that accounts and groups hold to it.
 */
import { Plus, Trash2 } from 'lucide-react';
import type { PublicMailAccount } from '../../../shared/accounts/account.ts';
import {
  MAX_SIGNATURE_TEMPLATES,
  type RevisedSignatureSettings,
  type SignatureTemplate,
} from '../../../shared/compose/signature.ts';
import { IconButton } from '../../kit/controls/icon-button.tsx';
import { confirmStep } from '../../kit/overlays/confirm.tsx';
import { SignaturePreview } from './signature-preview.tsx';
import { TemplateOptions } from './signature-select.tsx';
import { renderSignatureTemplate, signatureFields } from './signature-template.ts';
import { TemplateForm } from './signature-template-form.tsx';

type Props = {
  settings: RevisedSignatureSettings;
  account: PublicMailAccount;
  selectedId: string | undefined;
  /** Runs an action while the whole editor is disabled. */
  run: (action: () => Promise<unknown>) => void;
  onSelect: (id: string | undefined) => void;
  /**
   * Passes a function because some edits finish late, such as adding a picture. Settings captured
   * before the wait would overwrite what has changed since.
   */
  onChange: (change: (settings: RevisedSignatureSettings) => RevisedSignatureSettings) => void;
};

/** The list of signature templates and the form for the selected one. */
export function SignatureTemplateEditor({ settings, account, selectedId, run, onSelect, onChange }: Props) {
  const { templates } = settings;
  // Undefined if nothing is selected or the id is no longer in the list; the delete button, the
  // form and the preview are then left out.
  const selected = templates.find(({ id }) => id === selectedId);

  // Applies an edit to the template with this id and leaves the others as the same objects. If the
  // template is gone by then, nothing in the list changes.
  const change = (id: string, edit: (template: SignatureTemplate) => SignatureTemplate) =>
    onChange((current) => ({
      ...current,
      templates: current.templates.map((template) => (template.id === id ? edit(template) : template)),
    }));

  // The id is made here, not by the bridge, so the new template can be selected, and chosen for
  // accounts and groups, before it is saved. It starts with an empty name, which makes its form
  // focus the name field.
  function add(): void {
    const id = crypto.randomUUID();
    const template: SignatureTemplate = {
      id,
      name: '',
      blocks: [{ type: 'text', text: '', style: 'normal' }],
    };
    onChange((current) => ({ ...current, templates: [...current.templates, template] }));
    onSelect(id);
  }

  async function remove({ id, name }: SignatureTemplate): Promise<void> {
    if (!(await confirmStep(`Удалить шаблон подписи «${name}»?`, { confirm: 'Удалить', destructive: true })))
      return;
    onChange((current) => withoutTemplate(current, id));
    // This list is from before the removal, so the removed template has to be skipped. With a, b
    // and c, removing a selects b and removing c selects a; removing the last one left selects
    // nothing.
    onSelect(templates.find((template) => template.id !== id)?.id);
  }

  // The form is keyed by the template's id, so selecting another template mounts a new form and
  // its focus logic starts afresh.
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
          onChange={({ target }) => onSelect(target.value)}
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

/** Removes a template. Accounts that chose it inherit again, and groups have none. */
function withoutTemplate(settings: RevisedSignatureSettings, id: string): RevisedSignatureSettings {
  // Taking templateId out of the entry removes the key itself instead of leaving it undefined.
  // When a is removed, { title: 'X', templateId: 'a' } becomes { title: 'X' }, but a templateId of
  // null stays, because it stands for no signature and not for a template.
  const accounts = Object.entries(settings.accounts).map(([accountId, { templateId, ...fields }]) => [
    accountId,
    templateId === undefined || templateId === id ? fields : { ...fields, templateId },
  ]);
  // A group that loses its entry no longer ends the search in inheritedTemplateId, which goes on
  // to the next group around it.
  return {
    ...settings,
    templates: settings.templates.filter((template) => template.id !== id),
    accounts: Object.fromEntries(accounts),
    groups: Object.fromEntries(Object.entries(settings.groups).filter(([, chosen]) => chosen !== id)),
  };
}
