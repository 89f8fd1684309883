/*
 * Renders a button that shows only its children, usually an icon, so the required label becomes
 * the accessible name and, by default, the tooltip. The remaining props are spread first, so those
 * set here win over them.
 */
import type { ComponentProps, MouseEventHandler, ReactNode } from 'react';

type Props = {
  label: string;
  /** Set if the tooltip differs from the label. */
  title?: string;
  children: ReactNode;
  onClick?: MouseEventHandler<HTMLButtonElement>;
  disabled?: boolean;
  /** Keeps the button focusable, but clicks do nothing. */
  busy?: boolean;
  className?: string;
  /**
   * Undefined leaves `aria-pressed` out, while false presents a toggle that is off.
   */
  pressed?: boolean | undefined;
  /**
   * Only describes the shortcut, in the tooltip and to assistive tools. Nothing here listens for
   * the key.
   */
  shortcut?: { key: string; hint: string } | undefined;
} & Pick<
  ComponentProps<'button'>,
  'ref' | 'tabIndex' | 'aria-expanded' | 'aria-haspopup' | 'aria-controls' | 'onPointerEnter' | 'onFocus'
>;

export function IconButton(props: Props) {
  const {
    label,
    title = label,
    children,
    onClick,
    disabled,
    busy,
    className = '',
    pressed,
    shortcut,
    ...rest
  } = props;
  return (
    <button
      {...rest}
      type="button"
      className={`icon-button ${className}`.trimEnd()}
      aria-label={label}
      title={shortcut ? `${title} (${shortcut.hint})` : title}
      aria-keyshortcuts={shortcut?.key}
      aria-pressed={pressed}
      aria-busy={busy || undefined}
      aria-disabled={busy || undefined}
      disabled={disabled}
      onClick={busy ? undefined : onClick}
    >
      {children}
    </button>
  );
}
