import { X } from 'lucide-react';
import { type ReactNode, useEffect, useEffectEvent, useId, useRef } from 'react';
import { createPortal } from 'react-dom';
import { focusAgain, keepFocusNear } from './dialog-focus.ts';
import { successorOf } from './entry-successor.ts';
import { FIELDS, firstControl, focusHome } from './focus.ts';
import { IconButton } from './icon-button.tsx';
import './modal.css';
import './held-key.ts';
import './second-click.ts';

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

const FOCUSABLE = `button:not(:disabled), ${FIELDS}, a[href]`;

// Dialogs can stand over one another. Only the top one answers the keyboard.
const openDialogs: HTMLElement[] = [];

/** The frame of every dialog: Escape, the backdrop and the cross close it, and the focus stays inside. */
export function Modal(props: Props) {
  const { title, children, onClose, busy, wide, tall, inPlace, tools, footer } = props;
  const dialog = useRef<HTMLDivElement>(null);
  const titleId = useId();
  const closeByKey = useEffectEvent(close);

  function close() {
    if (!busy) onClose();
  }

  useEffect(() => {
    const element = dialog.current;
    if (!element) return;
    const opener = document.activeElement;
    const successor = successorOf(opener);
    // Who opened the dialog by a click gets no ring around the button afterwards.
    const focusVisible = opener?.matches(':focus-visible') ?? false;
    openDialogs.push(element);
    const stopKeeping = keepFocusNear(element);
    firstControl(element)?.focus();

    function onKeyDown(event: KeyboardEvent) {
      if (!element || openDialogs.at(-1) !== element || event.defaultPrevented || event.isComposing) return;
      if (event.key === 'Escape') {
        event.preventDefault();
        closeByKey();
      } else if (event.key === 'Tab') keepFocusInside(element, event);
    }
    document.addEventListener('keydown', onKeyDown);
    return () => {
      document.removeEventListener('keydown', onKeyDown);
      stopKeeping();
      openDialogs.splice(openDialogs.indexOf(element), 1);
      // A list that was scrolled away from it stays where the user has read on.
      const place = opener?.isConnected ? opener : successor();
      if (place instanceof HTMLElement) place.focus({ focusVisible, preventScroll: true });
      if (document.activeElement !== document.body) return;
      // What opened the dialog is gone, such as the folder that it deleted, or hidden, such as the folders themselves.
      const below = openDialogs.at(-1);
      if (below) focusAgain(below);
      else focusHome();
    };
  }, []);

  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard closes the dialog with Escape
    <div
      className={inPlace ? 'modal-backdrop in-place' : 'modal-backdrop'}
      onMouseDown={(event) => {
        if (event.target !== event.currentTarget) return;
        // The focus stays where it is.
        event.preventDefault();
        close();
      }}
    >
      <div
        ref={dialog}
        className={`modal ${wide ? 'modal-wide' : ''} ${tall ? 'modal-tall' : ''}`.trimEnd()}
        role="dialog"
        aria-modal="true"
        aria-labelledby={titleId}
      >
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
    </div>,
    document.body,
  );
}

function keepFocusInside(dialog: HTMLElement, event: KeyboardEvent): void {
  const controls = [...dialog.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (control) => control.getClientRects().length > 0,
  );
  const first = controls[0];
  const last = controls.at(-1);
  const outside = !dialog.contains(document.activeElement);
  if (event.shiftKey && (outside || document.activeElement === first)) last?.focus();
  else if (!event.shiftKey && (outside || document.activeElement === last)) first?.focus();
  else return;
  event.preventDefault();
}
