import { offers } from '../kit/bridge.ts';
import { InlineError } from '../kit/inline-error.tsx';
import type { ComposeSharedState } from './compose-draft.ts';

const TEXTS: Record<ComposeSharedState, string> = {
  conflict: 'Черновик изменился на другом устройстве. Ваши изменения остаются в этом окне.',
  scheduled: 'Отправка запланирована. Изменить её можно в разделе «Запланированные письма».',
  sending: 'Черновик отправляется. Дождитесь результата.',
  deliveryUnknown: 'Доставка не подтверждена. Проверьте папку «Отправленные».',
};

type Props = {
  state: ComposeSharedState;
  disabled: boolean;
  onReload: () => void;
  onCopy: () => void;
};

/** Why the letter is locked, and the ways out. */
export function SharedDraftLock({ state, disabled, onReload, onCopy }: Props) {
  const isConflict = state === 'conflict';
  return (
    <div className="shared-draft-lock">
      <InlineError>{TEXTS[state]}</InlineError>
      {offers('getSharedDraft') && (
        <button type="button" className="button" disabled={disabled} onClick={onReload}>
          {isConflict ? 'Загрузить сохранённую версию' : 'Проверить статус'}
        </button>
      )}
      {isConflict && (
        <button type="button" className="button" disabled={disabled} onClick={onCopy}>
          Сохранить как копию
        </button>
      )}
    </div>
  );
}
