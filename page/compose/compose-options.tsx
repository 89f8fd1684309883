import type { ComposePreferences } from '../../shared/compose/compose-preferences.ts';
import { InlineError } from '../kit/inline-error.tsx';
import { ComposeOptionsPanel } from './compose-options-panel.tsx';
import type { LetterBodyActions } from './letter-body.ts';

type Props = {
  preferences: ComposePreferences | undefined;
  failure: string;
  update: (preferences: ComposePreferences) => void;
  retry: () => void;
  body: LetterBodyActions;
  /** Something was put into the letter. */
  onDone: () => void;
};

/** The options panel, once the preferences of the sending account are there. */
export function ComposeOptions({ preferences, failure, update, retry, body, onDone }: Props) {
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
      <button type="button" className="button" onClick={retry}>
        Повторить
      </button>
    </>
  );
}
