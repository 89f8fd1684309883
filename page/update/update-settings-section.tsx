import { LoaderCircle } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import type { UpdateOffer, UpdateStatus } from '../../shared/update/operations.ts';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { Setting } from '../kit/controls/setting.tsx';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { useSingleAction } from '../kit/state/single-action.ts';
import './update-settings-section.css';

/** Finds and installs a newer version of the program. Hidden in builds without updates. */
export function UpdateSettingsSection({ disabled }: { disabled: boolean }) {
  const [status, setStatus] = useState<UpdateStatus>();
  /** Null if the program is up to date. */
  const [offer, setOffer] = useState<UpdateOffer | null>();
  const [installing, setInstalling] = useState(false);
  const { busy, failure, run } = useSingleAction();
  const result = useRef<HTMLParagraphElement>(null);

  useEffect(() => {
    if (!window.velmora) return;
    requireDesktopBridge()
      .getUpdateStatus()
      .then(setStatus, () => {});
  }, []);
  useEffect(() => {
    // The section is at the end of a long dialog, so its result is scrolled into view.
    if (offer !== undefined) result.current?.scrollIntoView({ block: 'nearest' });
  }, [offer]);
  if (!status?.enabled && !status?.error) return null;

  function check() {
    setOffer(undefined);
    void run(async () => setOffer(await requireDesktopBridge().checkForUpdate()));
  }

  async function install(version: string) {
    setInstalling(true);
    await run(async () => {
      await requireDesktopBridge().installUpdate(version);
      // The program is quitting. The promise stays pending so that the button stays disabled.
      await new Promise(() => {});
    });
    setInstalling(false);
  }

  const checking = busy && !installing;
  return (
    <Setting name="Обновления приложения">
      {status.enabled && (
        <>
          <div className="buttons">
            <button type="button" className="button" disabled={disabled || busy} onClick={check}>
              {checking && <LoaderCircle className="spin" />}
              {checking ? 'Проверяем…' : 'Проверить обновления'}
            </button>
            {offer && (
              <button
                type="button"
                className="button tonal"
                disabled={disabled || busy}
                onClick={() => install(offer.version)}
              >
                {installing && <LoaderCircle className="spin" />}
                {installing ? 'Загружаем и проверяем подпись…' : `Установить ${offer.version}`}
              </button>
            )}
          </div>
          <p ref={result} className="release-notes" role="status">
            {offer === null && 'Установлена актуальная версия.'}
            {offer && offerText(offer)}
          </p>
        </>
      )}
      {status.error && <InlineError>{status.error}</InlineError>}
      {failure && <InlineError>{failure}</InlineError>}
    </Setting>
  );
}

function offerText({ version, notes }: UpdateOffer): string {
  return `${notes || `Доступна версия ${version}.`} Для установки клиент закроется.`;
}
