/*
 * Lets the user edit signature templates, the fields of one account and the choices of groups on a
 * single local copy of the settings. The sections read this copy and write back to it, so a new
 * template can be chosen for the account or a group before anything is saved. Saving sends the
 * whole copy over the desktop bridge and hands the bridge's answer to onSave; cancelling just
 * calls onCancel. The fieldset is disabled while an action runs, which covers both saving and
 * adding a picture.
 */
import { useId, useState } from 'react';
import { flushSync } from 'react-dom';
import type { PublicMailAccount } from '../../../shared/accounts/account.ts';
import type { AccountGroup } from '../../../shared/accounts/account-group.ts';
import {
  type AccountSignatureFields,
  type RevisedSignatureSettings,
  SIGNATURE_LENGTHS,
  type SignatureTemplate,
} from '../../../shared/compose/signature.ts';
import { InlineError } from '../../kit/controls/inline-error.tsx';
import { requireDesktopBridge } from '../../kit/process/bridge.ts';
import { useSingleAction } from '../../kit/state/single-action.ts';
import { groupChain } from '../../model/account-groups.ts';
import { useFocusInside } from '../focus-inside.ts';
import { SignatureSelect, TemplateOptions } from './signature-select.tsx';
import {
  inheritedTemplateId,
  listSignatureGroups,
  signatureFields,
  signatureGroupName,
} from './signature-template.ts';
import { SignatureTemplateEditor } from './signature-template-editor.tsx';

type Props = {
  settings: RevisedSignatureSettings;
  /** The sender of the letter being written. */
  account: PublicMailAccount;
  groups: readonly AccountGroup[];
  onSave: (settings: RevisedSignatureSettings) => void;
  onCancel: () => void;
};

/** Edits a copy of all signatures until they are saved together. */
export function SignatureSettingsEditor({ settings, account, groups, onSave, onCancel }: Props) {
  // Taken from the props on the first render only: a later change of settings doesn't replace
  // edits in progress. The revision travels inside the copy and is sent back with it.
  const [copy, setCopy] = useState(settings);
  const { busy, failure, run } = useSingleAction();
  const { templates } = copy;
  // Undefined when there are no templates; the template editor then shows no form.
  const [selectedId, setSelectedId] = useState(templates[0]?.id);
  const panel = useFocusInside<HTMLFieldSetElement>();
  const titleId = useId();

  async function save(): Promise<void> {
    // onSave runs inside the action, after the bridge has answered, so a refused save doesn't
    // reach it and the edits stay in the copy.
    await run(async () => onSave(await requireDesktopBridge().saveSignatureSettings(copy)));
    // This waits for run to finish because a field in a disabled fieldset can't take the focus. A
    // name made of spaces counts as missing too.
    const nameless = templates.find(({ name }) => name.trim() === '');
    if (!nameless) return;
    // The signature without a name may not be the one that is shown.
    flushSync(() => setSelectedId(nameless.id));
    // The query finds the right input only because flushSync has already rendered the form of the
    // nameless template.
    panel.current?.querySelector<HTMLElement>('[name="signature-name"]')?.focus();
  }

  return (
    <fieldset ref={panel} className="signature-settings" aria-labelledby={titleId} disabled={busy}>
      <h3 id={titleId}>Настройки подписей</h3>
      <SignatureTemplateEditor
        settings={copy}
        account={account}
        selectedId={selectedId}
        run={run}
        onSelect={setSelectedId}
        onChange={setCopy}
      />
      <section aria-label="Подпись аккаунта" className="account-signature">
        <h4>{account.email}</h4>
        <AccountFields settings={copy} account={account} groups={groups} onChange={setCopy} />
      </section>
      {groups.length > 0 && (
        <section aria-label="Подпись группы">
          <h4>Группы и подгруппы</h4>
          <GroupFields
            groups={groups}
            templates={templates}
            chosen={copy.groups}
            onChange={(chosen) => setCopy({ ...copy, groups: chosen })}
          />
          {listSignatureGroups(groups, account.id).length > 1 && (
            <p className="note">Чтобы выбрать подпись при пересечении групп, задайте её для аккаунта.</p>
          )}
        </section>
      )}
      <div className="option-buttons">
        {failure && <InlineError>{failure}</InlineError>}
        <button type="button" className="button" onClick={onCancel}>
          Отменить
        </button>
        <button type="button" className="button primary" onClick={save}>
          Сохранить настройки подписей
        </button>
      </div>
    </fieldset>
  );
}

type AccountFieldsProps = Pick<Props, 'settings' | 'account' | 'groups'> & {
  /**
   * Takes finished settings, whereas the template editor passes an update function; setCopy
   * accepts both.
   */
  onChange: (settings: RevisedSignatureSettings) => void;
};

function AccountFields({ settings, account, groups, onChange }: AccountFieldsProps) {
  const { templates } = settings;
  const choiceId = useId();
  // An account without an entry gets empty fields, so the inputs below have a string value from
  // the start.
  const fields = signatureFields(settings, account.id);
  // Worked out from the edited copy, so the label of the default entry follows group choices that
  // aren't saved yet.
  const inherited = inheritedTemplateId(settings, groups, account.id);
  const inheritedName = templates.find(({ id }) => id === inherited)?.name;
  // Replaces this account's entry and keeps those of the others. The first edit creates the entry
  // if there was none.
  const change = (entry: AccountSignatureFields) =>
    onChange({ ...settings, accounts: { ...settings.accounts, [account.id]: entry } });

  // Undefined has to remove the key, while null is stored as a choice of its own. From { title:
  // 'X', templateId: 'a' }, undefined leaves { title: 'X' }, which inherits from a group, and null
  // gives { title: 'X', templateId: null }, which means no signature.
  function choose(choice: string | null | undefined): void {
    const { templateId, ...rest } = fields;
    change(choice === undefined ? rest : { ...rest, templateId: choice });
  }

  // One builder serves the three text fields: name is both the key that is read and the key that
  // is replaced. The title has its own length limit and no address hint.
  const textField = (label: string, name: 'title' | 'website' | 'personalUrl') => (
    <label className="field">
      {label}
      <input
        maxLength={name === 'title' ? SIGNATURE_LENGTHS.title : SIGNATURE_LENGTHS.address}
        placeholder={name === 'title' ? undefined : 'https://'}
        value={fields[name]}
        onChange={({ target }) => change({ ...fields, [name]: target.value })}
      />
    </label>
  );

  return (
    <>
      <label className="field" htmlFor={choiceId}>
        Подпись по умолчанию для аккаунта
        <SignatureSelect
          id={choiceId}
          choice={fields.templateId}
          defaultLabel={inheritedName === undefined ? 'Из группы' : `Из группы · ${inheritedName}`}
          templates={templates}
          onChange={choose}
        />
      </label>
      {textField('Должность', 'title')}
      {textField('Сайт', 'website')}
      {textField('Личная ссылка', 'personalUrl')}
    </>
  );
}

type GroupFieldsProps = {
  groups: readonly AccountGroup[];
  templates: readonly SignatureTemplate[];
  /** The template of each group that has one of its own. */
  chosen: Record<string, string>;
  onChange: (chosen: Record<string, string>) => void;
};

function GroupFields({ groups, templates, chosen, onChange }: GroupFieldsProps) {
  // An empty string means that no group is picked, and the select for its signature stays hidden.
  const [groupId, setGroupId] = useState('');
  // groupChain looks groups up by id to put together the full name of a subgroup.
  const byId = new Map(groups.map((group) => [group.id, group]));

  // An empty value drops the group's key instead of storing an empty string. inheritedTemplateId
  // stops at the first group that has a key, so a leftover one would block inheriting from the
  // groups around it. With { a: 't1', b: 't2' } and group a picked, an empty value gives { b: 't2'
  // }.
  function choose(templateId: string): void {
    const { [groupId]: _, ...others } = chosen;
    onChange(templateId ? { ...others, [groupId]: templateId } : others);
  }

  return (
    <>
      <label className="field">
        Группа аккаунтов
        <select value={groupId} onChange={({ target }) => setGroupId(target.value)}>
          <option value="">Выберите группу</option>
          {groups.map(({ id }) => (
            <option key={id} value={id}>
              {signatureGroupName(groupChain(id, byId))}
            </option>
          ))}
        </select>
      </label>
      {groupId && (
        <label className="field">
          Подпись группы
          <select value={chosen[groupId] ?? ''} onChange={({ target }) => choose(target.value)}>
            <option value="">Наследовать</option>
            <TemplateOptions templates={templates} />
          </select>
        </label>
      )}
    </>
  );
}
