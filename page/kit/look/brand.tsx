import type { CSSProperties } from 'react';
import lockupDark from './lockup-dark.svg';
import lockupLight from './lockup-light.svg';

type Props = {
  size?: number;
  bodyColor?: string;
  dotColor?: string;
  title?: string;
  className?: string;
  style?: CSSProperties;
};

/** The product mark: an open envelope with a rising sun. */
export function BrandMark(props: Props) {
  const {
    size = 20,
    bodyColor = 'var(--brand-mark-fg, #fff)',
    dotColor = 'var(--brand-mark-dot, #5b8cff)',
    title,
    ...rest
  } = props;
  return (
    <svg
      {...rest}
      viewBox="0 0 64 48"
      width={size}
      height={Number(((size * 48) / 64).toFixed(2))}
      role={title ? 'img' : undefined}
      aria-label={title}
      aria-hidden={title ? undefined : true}
      focusable="false"
    >
      <path
        fill={bodyColor}
        d="M4 18.2c0-3.4 3.9-5.2 6.5-3.1l16.9 13.6a7.4 7.4 0 0 0 9.2 0l16.9-13.6c2.6-2.1 6.5-.3 6.5 3.1V39a8 8 0 0 1-8 8H12a8 8 0 0 1-8-8Z"
      />
      <circle fill={dotColor} cx="32" cy="10.5" r="8.5" />
    </svg>
  );
}

/** The logo for light and dark themes. CSS shows one of them, and only that one is loaded. */
export function BrandLockup({ className = '' }: { className?: string }) {
  return (
    <span className={`brand-lockup ${className}`.trimEnd()}>
      <img src={lockupLight} alt="Velmora Mail" draggable={false} loading="lazy" data-for="light" />
      <img src={lockupDark} alt="Velmora Mail" draggable={false} loading="lazy" data-for="dark" />
    </span>
  );
}
