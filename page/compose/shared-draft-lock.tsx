import { Clock, TriangleAlert } from 'lucide-react';
import { useLayoutEffect, useRef } from 'react';
import { isFocusLost } from '../kit/hands/kept-focus.ts';
import type { ComposeSharedState } from './compose-draft.ts';

/** For each state, the event and what it means for the user. */
const TEXTS: Record<ComposeSharedState, [string, string]> = {
  conflict: ['Черновик изменился на другом устройстве.', 'Ваши изменения остаются в этом окне.'],
  scheduled: ['Отправка запланирована.', 'Изменить её можно в разделе «Запланированные письма».'],
  sending: ['Черновик отправляется.', 'Дождитесь результата.'],
  deliveryUnknown: ['Доставка не подтверждена.', 'Проверьте папку «Отправленные».'],
};

type Props = {
  state: ComposeSharedState;
  disabled: boolean;
  onReload: () => void;
  onCopy: () => void;
};

/** Shows why the letter is locked and offers the ways out. */
export function SharedDraftLock({ state, disabled, onReload, onCopy }: Props) {
  const isConflict = state === 'conflict';
  const needsUser = isConflict || state === 'deliveryUnknown';
  const [fact, advice] = TEXTS[state];
  const place = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    // The lock may appear during typing, so the focus goes to the box: the next space would press a button.
    if (isFocusLost()) place.current?.focus();
  }, []);
  return (
    <div ref={place} tabIndex={-1} className={`shared-draft-lock ${needsUser ? 'attention' : ''}`}>
      {needsUser ? <TriangleAlert aria-hidden="true" /> : <Clock aria-hidden="true" />}
      <p role="alert">
        <b>{fact}</b> {advice}
      </p>
      <div className="option-buttons">
        <button type="button" className="button" disabled={disabled} onClick={onReload}>
          {isConflict ? 'Загрузить сохранённую версию' : 'Проверить статус'}
        </button>
        {isConflict && (
          <button type="button" className="button primary" disabled={disabled} onClick={onCopy}>
            Сохранить как копию
          </button>
        )}
      </div>
    </div>
  );
}
