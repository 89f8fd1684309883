import { useEffect, useEffectEvent, useState } from 'react';
import {
  type ComposePreferences,
  type ComposeTemplate,
  MAX_PLAIN_SIGNATURE_LENGTH,
} from '../../shared/compose/compose-preferences.ts';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { useSingleAction } from '../kit/state/single-action.ts';
import type { SavePreferences } from './compose-preferences.ts';
import { ComposeTemplates } from './compose-templates.tsx';
import { pasteWithAddresses } from './editor/pasted-text.ts';
import type { LetterBodyActions } from './letter-body.ts';
import { useUnfinishedTexts } from './unfinished-texts.ts';

type Props = {
  preferences: ComposePreferences | undefined;
  failure: string;
  update: (preferences: ComposePreferences) => void;
  load: () => void;
  body: LetterBodyActions;
  /** Called after a template or a signature was inserted into the letter. */
  onDone: () => void;
};

/** Shows the options once the preferences of the sending account are loaded. */
export function ComposeOptions({ preferences, failure, update, load, body, onDone }: Props) {
  const loadAgain = useEffectEvent(load);
  // Another computer may have changed the preferences since the letter was opened.
  useEffect(() => loadAgain(), []);
  if (preferences) {
    return (
      <ComposeOptionsPanel
        key={preferences.accountId}
        preferences={preferences}
        onPreferences={update}
        onInsertTemplate={(template) => body.insertTemplate(template) && onDone()}
        onInsertSignature={(signature) => body.insertSignature(signature) && onDone()}
      />
    );
  }
  if (!failure) return <p role="status">Загружаем настройки аккаунта…</p>;
  return (
    <>
      <InlineError>{failure}</InlineError>
      <button type="button" className="button" onClick={load}>
        Повторить
      </button>
    </>
  );
}

type PanelProps = {
  preferences: ComposePreferences;
  onPreferences: (preferences: ComposePreferences) => void;
  onInsertTemplate: (template: ComposeTemplate) => void;
  onInsertSignature: (signature: string) => void;
};

/** The account's templates, its plain signature and its remembered addresses. */
function ComposeOptionsPanel(props: PanelProps) {
  const { preferences, onPreferences, onInsertTemplate, onInsertSignature } = props;
  const { accountId, templates, recipients } = preferences;
  const { signature = preferences.signature, keepSignature } = useUnfinishedTexts(accountId);
  const [status, setStatus] = useState('');
  const { busy, failure, run } = useSingleAction();

  const change = (operation: () => Promise<ComposePreferences>, done: string, settle = () => {}) =>
    run(async () => {
      setStatus('');
      onPreferences(await operation());
      settle();
      setStatus(done);
    });
  const save: SavePreferences = (changesTo, done, settle) =>
    change(
      async () => {
        const bridge = requireDesktopBridge();
        const stored = await bridge.getComposePreferences(accountId);
        return bridge.saveComposePreferences({ ...stored, ...changesTo(stored) });
      },
      done,
      settle,
    );

  return (
    <div className="compose-options">
      <ComposeTemplates
        accountId={accountId}
        templates={templates}
        busy={busy}
        onInsert={onInsertTemplate}
        onSave={save}
      />

      <section aria-label="Подпись аккаунта">
        <label className="field">
          Подпись аккаунта
          <textarea
            rows={3}
            maxLength={MAX_PLAIN_SIGNATURE_LENGTH}
            value={signature}
            disabled={busy}
            onChange={({ target }) =>
              keepSignature(target.value === preferences.signature ? undefined : target.value)
            }
            onPaste={pasteWithAddresses}
          />
        </label>
        <div className="option-buttons">
          <button
            type="button"
            className="button"
            disabled={busy || signature.trim() === preferences.signature}
            onClick={() =>
              save(
                () => ({ signature }),
                'Подпись сохранена',
                () => keepSignature(undefined),
              )
            }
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
