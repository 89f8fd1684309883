/*
 * Edits a copy of one rule and hands it to `onSave` once it is complete. The fields write to local
 * state, and the checks for saving are worked out again on each render from that state, the loaded
 * folders and the parent's flags. The folders are requested only while the action is a move.
 * Nothing reaches the stored list until the form is submitted.
 */
import { type FormEvent, useState } from 'react';
import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { MailRule } from '../../shared/rules/mail-rule.ts';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { TextField } from '../kit/controls/text-field.tsx';
import { type EditedRule, RULE_ACTION_LABELS } from './edited-rule.ts';
import { DestinationField, useDestinations } from './rule-destination.tsx';

/**
 * `rule` is only the starting value. The parent decides through `tooMany` whether this rule would
 * exceed the limit, since the form doesn't see the other rules.
 */
type Props = {
  rule: EditedRule;
  accounts: readonly PublicMailAccount[];
  busy: boolean;
  /** Whether the list of rules has been loaded. */
  loaded: boolean;
  tooMany: boolean;
  onSave: (rule: MailRule) => void;
  onCancel: () => void;
};

export function RuleForm({ rule: initial, accounts, busy, loaded, tooMany, onSave, onCancel }: Props) {
  // Later changes of the `rule` prop are not picked up, so the parent gives the form the rule's id
  // as its key to start afresh for another rule.
  const [rule, setRule] = useState(initial);
  const { accountId, from, subject, action, destination, enabled } = rule;
  const folders = useDestinations(accountId, action === 'move');
  // A move needs a folder that is in the loaded list. While the folders are loading, or after a
  // failure, `paths` is `undefined` and the comparison with `true` gives false, so a move can't be
  // saved on an unchecked folder. Other actions pass without one.
  const hasFolder = action !== 'move' || folders.paths?.includes(destination ?? '') === true;
  // One condition is enough, but spaces alone don't count: a sender of two spaces with an empty
  // subject can't be saved.
  const hasCondition = from.trim() !== '' || subject.trim() !== '';
  // Leaves out the missing action, which the submit handler and the save button test separately.
  const canSave = !busy && loaded && !tooMany && hasCondition && hasFolder;

  /** The destination is dropped, because another mailbox has other folders and only a move needs one. */
  function change(part: Pick<EditedRule, 'accountId'> | { action: MailRule['action'] }) {
    // Taking the key out, rather than setting it to `undefined`, leaves no trace of it in the
    // saved rule. For example, a move to `Счета` that is changed to archiving keeps its sender and
    // subject but has no `destination`. After a change of mailbox, a move has to be given a folder
    // again before it can be saved.
    const { destination: _, ...kept } = rule;
    setRule({ ...kept, ...part });
  }

  // Prevents the browser's own submission, which would load a page. The test of `action` also
  // narrows its type, so that the object passed on is a full `MailRule` and not an `EditedRule`.
  function submit(event: FormEvent) {
    event.preventDefault();
    if (canSave && action) onSave({ ...rule, action });
  }

  // The message about a lost folder waits for `folders.paths`, so it doesn't flash while the
  // folders are loading. It also needs a destination: a move whose folder hasn't been chosen yet
  // only keeps the save button disabled.
  return (
    <form className="rule-form" onSubmit={submit}>
      <label className="field">
        Аккаунт
        <select
          aria-label="Аккаунт правила"
          value={accountId}
          disabled={busy}
          onChange={({ target }) => change({ accountId: target.value })}
        >
          {accounts.map(({ id, email }) => (
            <option key={id} value={id}>
              {email}
            </option>
          ))}
        </select>
      </label>
      <div className="field-columns">
        <TextField
          data-focus-first
          label="Отправитель"
          placeholder="Имя или адрес"
          maxLength={320}
          value={from}
          disabled={busy}
          onChange={(text) => setRule({ ...rule, from: text })}
        />
        <TextField
          label="Тема содержит"
          maxLength={320}
          value={subject}
          disabled={busy}
          onChange={(text) => setRule({ ...rule, subject: text })}
        />
      </div>
      <div className="field-columns rule-action">
        <label className="field">
          Действие
          <select
            value={action ?? ''}
            disabled={busy}
            onChange={({ target }) => change({ action: target.value as MailRule['action'] })}
          >
            <option value="" disabled>
              Выберите действие
            </option>
            {Object.entries(RULE_ACTION_LABELS).map(([value, label]) => (
              <option key={value} value={value}>
                {label}
              </option>
            ))}
          </select>
        </label>
        {action === 'move' && (
          <DestinationField
            {...folders}
            value={destination ?? ''}
            disabled={busy}
            onChange={(path) => setRule({ ...rule, destination: path })}
          />
        )}
      </div>
      {folders.error && (
        <div className="rules-failure">
          <InlineError>{folders.error}</InlineError>
          <button type="button" className="link-button" onClick={folders.retry}>
            Повторить
          </button>
        </div>
      )}
      {folders.paths && destination && !hasFolder && (
        <InlineError>Папка назначения больше недоступна. Выберите другую папку.</InlineError>
      )}
      {tooMany && (
        <InlineError>
          Достигнут лимит в 50 правил. Отмените добавление, чтобы изменить существующие правила.
        </InlineError>
      )}
      <div className="modal-actions">
        <label className="check start">
          <input
            type="checkbox"
            role="switch"
            className="switch"
            aria-checked={enabled}
            checked={enabled}
            disabled={busy}
            onChange={() => setRule({ ...rule, enabled: !enabled })}
          />
          Включить правило
        </label>
        <button type="button" className="button" disabled={busy} onClick={onCancel}>
          Отмена
        </button>
        <button type="submit" className="button primary" disabled={!canSave || !action}>
          Сохранить правило
        </button>
      </div>
    </form>
  );
}
