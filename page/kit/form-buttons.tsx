import type { ReactNode } from 'react';

type Props = {
  /** What the form is sent by. */
  children: ReactNode;
  busy?: boolean;
  disabled?: boolean;
  destructive?: boolean;
  onCancel: () => void;
};

/** The last line of a form: the way out of it, and what it is for. */
export function FormButtons({ children, busy, disabled, destructive, onCancel }: Props) {
  return (
    <div className="modal-actions">
      <button type="button" className="button" disabled={busy} onClick={onCancel}>
        Отмена
      </button>
      <button
        type="submit"
        className={destructive ? 'button danger' : 'button primary'}
        disabled={busy || disabled}
      >
        {children}
      </button>
    </div>
  );
}
