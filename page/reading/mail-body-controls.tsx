import { AlignLeft, ArrowDown } from 'lucide-react';

type Props = { plain: boolean; onToggle: (() => void) | undefined; onJump: (() => void) | undefined };

/** Buttons above the letter: the switch between design and plain text, and the jump to the first search hit. */
export function MailBodyControls({ plain, onToggle, onJump }: Props) {
  if (!onToggle && !onJump) return null;
  return (
    <div className="mail-body-controls">
      {onToggle && (
        <button type="button" className="button plain" aria-pressed={plain} onClick={onToggle}>
          <AlignLeft />
          Обычный текст
        </button>
      )}
      {onJump && (
        <button type="button" className="button plain" onClick={onJump}>
          <ArrowDown />К совпадению
        </button>
      )}
    </div>
  );
}
