/*
 * Draws a menu at a window position and reports through `onDismiss` when it should go. It never
 * hides itself, so the caller keeps the anchor in state, spreads it into the props and drops it on
 * dismissal. Choosing an entry or using the keyboard gives the focus back to the opener first. A
 * press elsewhere, a scroll that moves the opener, a resize or entering a frame only dismisses,
 * and leaves the focus to whatever caused it.
 */
import type { LucideIcon } from 'lucide-react';
import {
  type KeyboardEvent,
  type MouseEvent,
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { createPortal } from 'react-dom';
import { whenFrameIsEntered } from '../hands/entered-frame.ts';
import './context-menu.css';

export type ContextMenuAction = {
  /** Unique within its menu. */
  label: string;
  detail?: string | undefined;
  icon: LucideIcon;
  run: () => unknown;
  /**
   * A disabled entry can still be reached with the arrow keys, but pressing it does nothing.
   */
  disabled?: boolean;
  destructive?: boolean;
};

/** The position of a menu in window pixels, and the element that gets the focus back. */
export type ContextMenuAnchor = { x: number; y: number; opener: HTMLElement };

type Props = ContextMenuAnchor & {
  actions: readonly ContextMenuAction[];
  label?: string;
  /**
   * Hidden as an element of its own, because the menu is already described by it.
   */
  heading?: string | undefined;
  /** Ignore a press on the opener, whose own click closes the menu. */
  toggleOnOpener?: boolean;
  onDismiss: () => void;
};

/**
 * Least distance to the window's edge, in window pixels.
 */
const MARGIN = 8;

export function ContextMenu(props: Props) {
  const { x, y, opener, actions, label = 'Действия', heading, toggleOnOpener = false, onDismiss } = props;
  const menu = useRef<HTMLDivElement>(null);
  const id = useId();
  // Read during the first render, before the menu takes the focus. Later the opener would no
  // longer match.
  const [focusVisible] = useState(() => opener.matches(':focus-visible'));

  // biome-ignore lint/correctness/useExhaustiveDependencies: what changes the menu's size or place
  useLayoutEffect(() => {
    // The menu is placed before the browser paints, so it isn't seen at a wrong position.
    if (menu.current) placeMenu(menu.current, x, y);
    items(menu.current)[0]?.focus({ preventScroll: true });
  }, [x, y, opener, heading, actions.length]);

  // A new `onDismiss` function sets up the listeners again and measures the opener's position
  // afresh.
  useEffect(
    () => watchOutside(menu.current, opener, toggleOnOpener, onDismiss),
    [opener, toggleOnOpener, onDismiss],
  );

  function close() {
    // The focus moves first, because removing a focused entry would drop it to the body.
    opener.focus({ preventScroll: true, focusVisible });
    onDismiss();
  }

  function onKeyDown(event: KeyboardEvent) {
    // The default isn't prevented, so Tab goes on from the opener, which has just got the focus.
    if (event.key === 'Tab') return close();
    const entries = items(menu.current);
    const current = entries.indexOf(document.activeElement as HTMLElement);
    // Both arrows wrap round. With three entries, down from 2 gives 3 % 3 = 0, and up from 0 gives
    // 2 % 3 = 2.
    const target: Record<string, number> = {
      ArrowDown: (current + 1) % entries.length,
      ArrowUp: (current - 1 + entries.length) % entries.length,
      Home: 0,
      End: entries.length - 1,
    };
    const next = target[event.key];
    if (event.key !== 'Escape' && next === undefined) return;
    // `Modal` skips keys whose default was prevented, so Escape closes the menu and not the dialog
    // under it.
    event.preventDefault();
    event.stopPropagation();
    if (next === undefined) close();
    else entries[next]?.focus();
  }

  return createPortal(
    <div
      ref={menu}
      className="context-menu"
      role="menu"
      tabIndex={-1}
      aria-label={label}
      aria-describedby={heading ? `${id}-heading` : undefined}
      onKeyDown={onKeyDown}
    >
      {heading && (
        <p id={`${id}-heading`} className="context-menu-heading" aria-hidden="true">
          {heading}
        </p>
      )}
      {actions.map(({ label: name, detail, icon: Icon, run, disabled, destructive }) => (
        <button
          key={name}
          type="button"
          role="menuitem"
          tabIndex={-1}
          className={destructive ? 'menu-item destructive' : 'menu-item'}
          aria-label={name}
          aria-description={detail}
          aria-disabled={disabled || undefined}
          onClick={() => {
            if (disabled) return;
            // Closing comes first, so that a dialog opened by `run` finds the focus on the opener
            // and can return it there.
            close();
            run();
          }}
        >
          <Icon size={14} aria-hidden="true" />
          <span>
            {name}
            {detail && <small>{detail}</small>}
          </span>
        </button>
      ))}
    </div>,
    // While a dialog is open, elements outside of it can't be clicked.
    opener.closest('dialog') ?? document.body,
  );
}

function items(menu: HTMLElement | null): HTMLElement[] {
  return [...(menu?.querySelectorAll<HTMLElement>('[role=menuitem]') ?? [])];
}

/**
 * Measurements are in window pixels, but style lengths are multiplied by the zoom, so each is
 * divided by it. In a window 1000 wide, a menu 200 wide asked for at x 990 goes to 1000 - 200 - 8
 * = 792, written as 396px at zoom 2. The height is limited before measuring, because it affects
 * the result. If the menu doesn't fit, the outer `Math.max` keeps its left and top edges visible.
 */
function placeMenu(menu: HTMLElement, x: number, y: number): void {
  const zoom = menu.currentCSSZoom ?? 1;
  menu.style.maxHeight = `${(window.innerHeight - 2 * MARGIN) / zoom}px`;
  const { width, height } = menu.getBoundingClientRect();
  menu.style.left = `${Math.max(MARGIN, Math.min(x, window.innerWidth - width - MARGIN)) / zoom}px`;
  menu.style.top = `${Math.max(MARGIN, Math.min(y, window.innerHeight - height - MARGIN)) / zoom}px`;
}

/** Closes the menu on a click elsewhere or when its opener scrolls. */
function watchOutside(
  menu: HTMLElement | null,
  opener: HTMLElement,
  toggleOnOpener: boolean,
  onDismiss: () => void,
): () => void {
  const start = opener.getBoundingClientRect();
  const watching = new AbortController();
  const options = { capture: true, signal: watching.signal };
  document.addEventListener(
    'pointerdown',
    (event) => {
      const path = event.composedPath();
      if ((menu && path.includes(menu)) || (toggleOnOpener && path.includes(opener))) return;
      onDismiss();
    },
    options,
  );
  // Scroll events of elements don't bubble, so only capturing hears them here. Lists that don't
  // contain the opener are ignored, as are shifts below one pixel.
  document.addEventListener(
    'scroll',
    (event) => {
      if (!(event.target instanceof Node) || !event.target.contains(opener)) return;
      const now = opener.getBoundingClientRect();
      if (Math.abs(now.top - start.top) >= 1 || Math.abs(now.left - start.left) >= 1) onDismiss();
    },
    options,
  );
  window.addEventListener('resize', onDismiss, { signal: watching.signal });
  whenFrameIsEntered(onDismiss, watching.signal);
  return () => watching.abort();
}

export function menuBelow(opener: HTMLElement): ContextMenuAnchor {
  const { left, bottom } = opener.getBoundingClientRect();
  return { opener, x: left, y: bottom + 3 };
}

/** Opens a context menu on right click, the menu key and Shift+F10. */
export function contextMenuTriggerProps(open: (element: HTMLElement, x: number, y: number) => void) {
  function openBelow(element: HTMLElement) {
    const { left, bottom } = element.getBoundingClientRect();
    open(element, left + 8, bottom);
  }
  return {
    'aria-keyshortcuts': 'Shift+F10',
    onContextMenu(event: MouseEvent<HTMLElement>) {
      event.preventDefault();
      // A position of 0, 0 is taken as a request without a pointer, and the menu opens below the
      // element.
      if (event.clientX || event.clientY) open(event.currentTarget, event.clientX, event.clientY);
      else openBelow(event.currentTarget);
    },
    onKeyDown(event: KeyboardEvent<HTMLElement>) {
      if (event.key !== 'ContextMenu' && !(event.key === 'F10' && event.shiftKey)) return;
      event.preventDefault();
      openBelow(event.currentTarget);
    },
  };
}

export type ContextMenuTrigger = ReturnType<typeof contextMenuTriggerProps>;
