/*
 * Lets the user switch offline storing of letters on or off and empty the cache. Both actions go
 * through one `useSingleAction`, so they share `busy` and `failure`, and `busy` disables both
 * controls.
 */
import { useState } from 'react';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { Setting } from '../kit/controls/setting.tsx';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { useSingleAction } from '../kit/state/single-action.ts';

type Props = { enabled: boolean; disabled: boolean; onChange: () => Promise<unknown> };

/** Turns the storing of recently opened letters on or off, and deletes them. */
export function OfflineReadingSection({ enabled, disabled, onChange }: Props) {
  const [cleared, setCleared] = useState(false);
  const { busy, failure, run } = useSingleAction();
  // Without the desktop bridge there is nothing to control. This return has to stay below the
  // hooks, which React needs to run in the same order on every render.
  if (!window.velmora) return null;

  // The checkbox shows the `enabled` prop, not the click. `onChange` is therefore called after the
  // bridge has accepted the setting, so that the parent can pass the new value down; a refusal
  // skips it.
  function change(wanted: boolean) {
    setCleared(false);
    void run(async () => {
      await requireDesktopBridge().setOfflineReading(wanted);
      await onChange();
    });
  }

  function clear() {
    // Hides the confirmation of an earlier clearing first. If this one fails, the error then
    // doesn't stand next to a message of success.
    setCleared(false);
    void run(async () => {
      await requireDesktopBridge().clearOfflineMessages();
      setCleared(true);
    });
  }

  return (
    <Setting name="Чтение без сети">
      <label className="check">
        <input
          type="checkbox"
          checked={enabled}
          disabled={disabled || busy}
          onChange={({ target }) => change(target.checked)}
        />
        Сохранять открытые письма на этом ПК
      </label>
      <p className="note">
        До 40 недавних писем сохраняются в зашифрованном кэше. Без сети доступен текст письма.
      </p>
      <div className="buttons">
        <button type="button" className="button" disabled={disabled || busy} onClick={clear}>
          Очистить офлайн-кэш
        </button>
        <span role="status">{cleared && 'Офлайн-кэш очищен.'}</span>
      </div>
      {failure && <InlineError>{failure}</InlineError>}
    </Setting>
  );
}
