/*
 * Runs the dialog that shows either the list of rules or the form for one rule, depending on
 * whether `edited` is set. The rule list created on mount holds the loaded rules, the busy flag
 * and the error, while this component holds the choice of rule and where the focus returns.
 * Changes from the form and from the rows both go to `list.save` as a complete array. The form may
 * open before the rules have loaded, but it can't save until they have.
 */
import { ListFilter, Plus, RefreshCw } from 'lucide-react';
import { useEffect, useState, useSyncExternalStore } from 'react';
import { MAIL_RULE_LIMIT, type MailRule } from '../../shared/rules/mail-rule.ts';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { ProgressLine } from '../kit/controls/progress-line.tsx';
import { focusField } from '../kit/hands/focus.ts';
import { EmptyState } from '../kit/lists/empty-state.tsx';
import { Modal } from '../kit/overlays/modal.tsx';
import type { DialogProps } from '../workspace/dialog-props.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import { type EditedRule, newMailRule, proposedRule } from './edited-rule.ts';
import { RuleForm } from './rule-form.tsx';
import { createRuleList } from './rule-list.ts';
import { RuleRow } from './rule-row.tsx';
import './rules.css';

/** Lists the inbox rules of all mailboxes, and edits one of them. */
export default function MailRulesEditor({ request, onClose }: DialogProps<'rules'>) {
  const { accounts } = useWorkspace().state.snapshot;
  const { initialRule, initialDestination } = request;
  const [list] = useState(createRuleList);
  const { rules, isBusy, error } = useSyncExternalStore(list.subscribe, list.get);
  // A proposed rule wins over a folder. Without either, or when no account fits, the value is
  // `undefined` and the dialog starts with the list.
  const [edited, setEdited] = useState<EditedRule | undefined>(
    () =>
      proposedRule(accounts, initialRule) ??
      (initialDestination && newMailRule(accounts, initialDestination)),
  );
  /** The rule that takes the focus after its form closes. Empty after a cancelled new rule. */
  const [lastEdited, setLastEdited] = useState(edited?.id);
  // `void` drops the promise, because React accepts only a cleanup function or nothing from an
  // effect.
  useEffect(() => void list.load(), [list]);
  // False while the rules are loading. A full list blocks only additions: `tooMany` below leaves
  // out a rule whose id is already stored, so that one can still be changed.
  const isFull = (rules?.length ?? 0) >= MAIL_RULE_LIMIT;

  function edit(rule: EditedRule | undefined) {
    list.clearError();
    setEdited(rule);
    // On closing, the last id is kept only if the list has such a rule, and its row takes the
    // focus. After a cancelled new rule the id isn't found and the value becomes empty, which
    // sends the focus to the add button.
    setLastEdited(rule?.id ?? rules?.find(({ id }) => id === lastEdited)?.id ?? '');
  }

  // Replaces a stored rule in its place, or appends a new one. The form closes only if saving
  // succeeded; otherwise it stays open with the user's input, under the error. It closes without
  // `edit`, so `lastEdited` still holds the saved rule's id and its row gets the focus.
  async function saveEdited(rule: MailRule) {
    if (!rules) return;
    const isKnown = rules.some(({ id }) => id === rule.id);
    const changed = isKnown ? rules.map((other) => (other.id === rule.id ? rule : other)) : [...rules, rule];
    if (await list.save(changed)) setEdited(undefined);
  }

  // Used only while the list is shown, since the form brings its own buttons. `list.load` can be
  // passed on its own because it doesn't use `this`; `loadAnew` does, so it is called on the list
  // in the dialog below.
  const listFooter = (
    <>
      <div className="start">
        <button
          type="button"
          ref={lastEdited === '' ? focusField : undefined}
          className="button"
          disabled={isBusy || !rules || accounts.length === 0 || isFull}
          onClick={() => edit(newMailRule(accounts, initialDestination))}
        >
          <Plus />
          Добавить правило
        </button>
        {rules && rules.length > 0 && (
          <button type="button" className="button plain" disabled={isBusy} onClick={list.load}>
            <RefreshCw />
            Обновить статус
          </button>
        )}
      </div>
      <button type="button" className="button" onClick={onClose}>
        Готово
      </button>
    </>
  );

  return (
    <Modal
      title={initialRule ? 'Создать правило' : 'Правила почты'}
      wide
      tall={!edited}
      onClose={onClose}
      footer={edited ? undefined : listFooter}
    >
      <p className="note">
        К новому входящему письму применяется первое подходящее правило. Папка контакта используется по
        умолчанию. Общие правила Velmora Sync действуют и при закрытом приложении.
      </p>
      {error && (
        <div className="rules-failure">
          <InlineError>{error}</InlineError>
          <button type="button" className="link-button" disabled={isBusy} onClick={() => list.loadAnew()}>
            Загрузить правила заново
          </button>
        </div>
      )}
      {!rules && !error && <ProgressLine>Загружаем правила…</ProgressLine>}
      {edited ? (
        <RuleForm
          key={edited.id}
          rule={edited}
          accounts={accounts}
          busy={isBusy}
          loaded={rules !== undefined}
          tooMany={isFull && !rules?.some(({ id }) => id === edited.id)}
          onSave={saveEdited}
          onCancel={() => edit(undefined)}
        />
      ) : (
        <>
          {rules?.length === 0 && <EmptyState icon={ListFilter}>Правил пока нет.</EmptyState>}
          {rules && rules.length > 0 && (
            <ol className="entries mail-rules">
              {rules.map((rule, index) => (
                <RuleRow
                  key={rule.id}
                  rules={rules}
                  index={index}
                  accounts={accounts}
                  busy={isBusy}
                  wasEdited={rule.id === lastEdited}
                  onSave={list.save}
                  onEdit={edit}
                />
              ))}
            </ol>
          )}
        </>
      )}
    </Modal>
  );
}
