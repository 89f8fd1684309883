/*
 * Renders the closing row of a form: a submit button, preceded by a cancel button when `onCancel`
 * is given.
 */
import type { ReactNode } from 'react';

type Props = {
  children: ReactNode;
  /**
   * Blocks both buttons, while `disabled` blocks only the submit button, so the user can still
   * cancel.
   */
  busy?: boolean;
  disabled?: boolean;
  destructive?: boolean;
  /** The text of the cancel button, if it returns to another dialog. */
  cancel?: string;
  onCancel?: () => void;
};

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
