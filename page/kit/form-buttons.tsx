import type { ReactNode } from 'react';

type Props = {
  /** What the form is sent by. */
  children: ReactNode;
  busy?: boolean;
  disabled?: boolean;
  destructive?: boolean;
  /** The way out, where it leads back to another dialog. */
  cancel?: string;
  onCancel?: () => void;
};

/** The last line of a form: the way out of it, and what it is for. */
export function FormButtons({ children, busy, disabled, destructive, cancel = 'Отмена', onCancel }: Props) {
  return (
    <div className="modal-actions">
      {onCancel && (
        <button type="button" className="button" disabled={busy} onClick={onCancel}>
          {cancel}
        </button>
      )}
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
