import { type FormEvent, useEffect, useState } from 'react';
import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { MailRule } from '../../shared/rules/mail-rule.ts';
import { requireDesktopBridge } from '../kit/bridge.ts';
import { errorMessage } from '../kit/error-message.ts';
import { InlineError } from '../kit/inline-error.tsx';
import { TextField } from '../kit/text-field.tsx';
import { type EditedRule, isInbox, RULE_ACTION_LABELS } from './edited-rule.ts';

type Props = {
  rule: EditedRule;
  accounts: readonly PublicMailAccount[];
  busy: boolean;
  /** Whether the list is there that the rule belongs to. */
  loaded: boolean;
  tooMany: boolean;
  onSave: (rule: MailRule) => void;
  onCancel: () => void;
};

export function RuleForm({ rule: initial, accounts, busy, loaded, tooMany, onSave, onCancel }: Props) {
  const [rule, setRule] = useState(initial);
  const { accountId, from, subject, action, destination, enabled } = rule;
  const folders = useDestinations(accountId, action === 'move');
  const hasFolder = action !== 'move' || folders.paths?.includes(destination ?? '') === true;
  const hasCondition = from.trim() !== '' || subject.trim() !== '';
  const canSave = !busy && loaded && !tooMany && hasCondition && hasFolder;

  /** Another mailbox has other folders, and only a move has one. */
  function change(part: Pick<EditedRule, 'accountId'> | { action: MailRule['action'] }) {
    const { destination: _, ...kept } = rule;
    setRule({ ...kept, ...part });
  }

  function submit(event: FormEvent) {
    event.preventDefault();
    if (canSave && action) onSave({ ...rule, action });
  }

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

type Destinations = { paths: string[] | undefined; error: string; retry: () => void };
type DestinationProps = Destinations & {
  value: string;
  disabled: boolean;
  onChange: (path: string) => void;
};

function DestinationField({ paths, value, disabled, onChange }: DestinationProps) {
  const prompt = paths?.length ? 'Выберите папку' : paths ? 'Нет доступных папок' : 'Загружаем папки…';
  return (
    <label className="field">
      Папка назначения
      <select
        value={value}
        disabled={disabled || !paths?.length}
        onChange={({ target }) => onChange(target.value)}
      >
        <option value="">{prompt}</option>
        {value && !paths?.includes(value) && (
          <option value={value} disabled>
            {value}
          </option>
        )}
        {paths?.map((path) => (
          <option key={path}>{path}</option>
        ))}
      </select>
    </label>
  );
}

/** The folders that a letter can be moved to, once they are wanted. */
function useDestinations(accountId: string, isWanted: boolean): Destinations {
  const [attempt, setAttempt] = useState(0);
  const [answer, setAnswer] = useState<{ key: string; paths?: string[]; error?: string }>();
  const key = `${accountId} ${attempt}`;

  useEffect(() => {
    if (!isWanted) return;
    let isCurrent = true;
    requireDesktopBridge()
      .listFolders(accountId)
      .then(
        (folders) => {
          const usable = folders.filter(({ selectable, path }) => selectable !== false && !isInbox(path));
          if (isCurrent) setAnswer({ key, paths: usable.map(({ path }) => path) });
        },
        (error) => {
          if (isCurrent) setAnswer({ key, error: errorMessage(error) });
        },
      );
    return () => {
      isCurrent = false;
    };
  }, [accountId, isWanted, key]);

  const current = isWanted && answer?.key === key ? answer : undefined;
  return {
    paths: current?.paths,
    error: current?.error ?? '',
    retry: () => setAttempt(attempt + 1),
  };
}
