import { X } from 'lucide-react';
import { type ReactNode, useEffect, useEffectEvent, useId, useLayoutEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import { IconButton } from '../controls/icon-button.tsx';
import { focusHome, openDialog, topDialog } from '../hands/focus.ts';
import './modal.css';

type Props = {
  title: string;
  children: ReactNode;
  onClose: () => void;
  /** Prevents closing while work is running. */
  busy?: boolean;
  wide?: boolean;
  /** Keeps a fixed height, for lists and tabs. */
  tall?: boolean;
  /** Replaces the dialog that it was opened from, which keeps its typed values. */
  inPlace?: boolean;
  /** Focuses the cross first. For dialogs without a field that people mostly open to look something up. */
  startsAtCross?: boolean;
  /** Content that stays below the title while the body scrolls. */
  tools?: ReactNode;
  /** A fixed last line. Forms use `FormButtons` instead. */
  footer?: ReactNode;
};

/**
 * The frame of every dialog. Escape, the backdrop and the cross close it. The browser keeps the focus inside and
 * restores it afterwards.
 */
export function Modal(props: Props) {
  const { title, children, onClose, busy, wide, tall, inPlace, startsAtCross, tools, footer } = props;
  const dialog = useRef<HTMLDialogElement>(null);
  const titleId = useId();

  function close() {
    if (!busy) onClose();
  }

  useLayoutEffect(() => {
    const element = dialog.current;
    if (!element) return;
    // When the dialog closes, the browser restores the focus to the element that has it now.
    if (document.activeElement === document.body) focusHome();
    openDialog(element);
    if (startsAtCross) element.querySelector<HTMLElement>('.modal-close')?.focus();
    return () => element.close();
  }, [startsAtCross]);

  const handleKey = useEffectEvent((event: KeyboardEvent) => {
    // Listens to the document, because nothing in the dialog may have the focus.
    if (event.defaultPrevented || event.isComposing || topDialog() !== dialog.current) return;
    if (event.key === 'Escape') {
      event.preventDefault();
      close();
    } else if (event.key === 'Tab' && dialog.current) goRound(dialog.current, event);
  });
  useEffect(() => {
    const listener = (event: KeyboardEvent) => handleKey(event);
    document.addEventListener('keydown', listener);
    return () => document.removeEventListener('keydown', listener);
  }, []);

  return createPortal(
    <dialog
      ref={dialog}
      className={inPlace ? 'modal-backdrop in-place' : 'modal-backdrop'}
      aria-labelledby={titleId}
      // The browser would close the dialog without asking.
      onCancel={(event) => event.preventDefault()}
      onMouseDown={(event) => {
        if (event.target !== event.currentTarget) return;
        // Keeps the focus where it is.
        event.preventDefault();
        close();
      }}
    >
      <div className={`modal ${wide ? 'modal-wide' : ''} ${tall ? 'modal-tall' : ''}`.trimEnd()}>
        <div className="modal-header">
          <h2 id={titleId}>{title}</h2>
          <IconButton label="Закрыть" className="modal-close" onClick={close}>
            <X />
          </IconButton>
        </div>
        {tools && <div className="modal-tools">{tools}</div>}
        <div className="modal-body">{children}</div>
        {footer && <div className="modal-footer">{footer}</div>}
      </div>
    </dialog>,
    document.body,
  );
}

/** Tab after the last control returns to the first one, and the other way round. The browser would leave the page. */
function goRound(dialog: HTMLElement, event: KeyboardEvent): void {
  const controls = [
    ...dialog.querySelectorAll<HTMLElement>('button, input, select, textarea, a[href]'),
  ].filter((control) => !control.matches(':disabled') && control.getClientRects().length > 0);
  const [edge, other] = event.shiftKey ? [controls[0], controls.at(-1)] : [controls.at(-1), controls[0]];
  const isAtStart = event.shiftKey && document.activeElement === dialog;
  if (document.activeElement !== edge && !isAtStart) return;
  event.preventDefault();
  other?.focus();
}
