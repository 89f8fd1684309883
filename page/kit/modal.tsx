import { X } from 'lucide-react';
import { type ReactNode, useEffect, useEffectEvent, useId, useLayoutEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import { firstControl, focusHome, topDialog } from './focus.ts';
import { IconButton } from './icon-button.tsx';
import './modal.css';

type Props = {
  title: string;
  children: ReactNode;
  onClose: () => void;
  /** It can't be closed before its work is done. */
  busy?: boolean;
  wide?: boolean;
  /** Keeps one height: for lists and for anything with tabs. */
  tall?: boolean;
  /** Shows instead of the dialog that it was opened from, which keeps what was typed in it. */
  inPlace?: boolean;
  /** Stays in place under the title. */
  tools?: ReactNode;
  /** The last line, which stays in place too. A form has its own: `FormButtons`. */
  footer?: ReactNode;
};

/** The frame of every dialog: Escape, the backdrop and the cross close it. The browser keeps the focus inside and returns it. */
export function Modal(props: Props) {
  const { title, children, onClose, busy, wide, tall, inPlace, tools, footer } = props;
  const dialog = useRef<HTMLDialogElement>(null);
  const titleId = useId();

  function close() {
    if (!busy) onClose();
  }

  useLayoutEffect(() => {
    const element = dialog.current;
    if (!element) return;
    // The browser gives the focus back to what has it now.
    if (document.activeElement === document.body) focusHome();
    element.showModal();
    const first = firstControl(element);
    // In a small window it may lie below what the dialog begins with, which is read before anything is typed.
    first?.focus({ preventScroll: !first.closest('[data-focus-first]') });
    return () => element.close();
  }, []);

  const handleKey = useEffectEvent((event: KeyboardEvent) => {
    // The keys of a dialog also work while nothing in it has the focus.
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
      // The browser's own way to close it asks nobody.
      onCancel={(event) => event.preventDefault()}
      onMouseDown={(event) => {
        if (event.target !== event.currentTarget) return;
        // The focus stays where it is.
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

/** Behind the last control of a dialog, the browser's Tab would leave the page. */
function goRound(dialog: HTMLElement, event: KeyboardEvent): void {
  const controls = [
    ...dialog.querySelectorAll<HTMLElement>('button, input, select, textarea, a[href]'),
  ].filter((control) => !control.matches(':disabled') && control.getClientRects().length > 0);
  const [edge, other] = event.shiftKey ? [controls[0], controls.at(-1)] : [controls.at(-1), controls[0]];
  if (document.activeElement !== edge) return;
  event.preventDefault();
  other?.focus();
}
