/*
 * Shows the block types beside an anchor and reports a chosen type or a press outside to the
 * parent. The parent owns the open state, the choices and the highlighted index, and the effects
 * here bring the DOM in line with them. Whether range is set decides the mode: with it, the text
 * field keeps the focus; without it, the menu takes the focus and hands it back on closing.
 */
import {
  Code,
  Columns2,
  Heading,
  Image,
  Link,
  List,
  type LucideIcon,
  Minus,
  Quote,
  Table,
  TextInitial,
  Type,
} from 'lucide-react';
import { useEffect, useLayoutEffect, useRef } from 'react';
import type { ComposeBlockType } from '../../../shared/compose/compose-document.ts';
import { type BlockMenuState, measureBlockMenuAnchor, placeBlockMenu } from './block-menu-place.ts';
import type { BlockCategory, ComposeBlockTypeRow } from './block-types.ts';

type Props = {
  id: string;
  menu: BlockMenuState;
  choices: readonly ComposeBlockTypeRow[];
  onChoose: (type: ComposeBlockType) => void;
  onDismiss: () => void;
};

/** The menu of block types. After a typed slash the text field keeps the focus; after the button, the menu gets it. */
export function ComposeBlockMenu({ id, menu, choices, onChoose, onDismiss }: Props) {
  const list = useRef<HTMLDivElement>(null);
  const { anchor, range, active } = menu;

  // biome-ignore lint/correctness/useExhaustiveDependencies: runs again when the menu's position or size may change
  useLayoutEffect(() => {
    const place = () => {
      if (list.current) placeBlockMenu(list.current, measureBlockMenuAnchor(menu));
    };
    // A layout effect runs before the browser paints, so the menu isn't seen in the wrong place
    // first.
    place();
    const watching = new AbortController();
    const { signal } = watching;
    window.addEventListener('resize', place, { signal });
    // Scroll events of inner elements don't bubble, so only a capturing listener on the document
    // catches them.
    document.addEventListener(
      'scroll',
      ({ target }) => {
        // Scrolling the menu's own rows doesn't move the anchor.
        if (target !== list.current) place();
      },
      { capture: true, signal },
    );
    return () => watching.abort();
  }, [anchor, range?.start, range?.query, choices.length]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: scrolls to the highlighted row whenever that changes
  useLayoutEffect(() => {
    // "nearest" scrolls no further than needed and leaves a visible row where it is.
    list.current?.querySelector('[aria-selected=true]')?.scrollIntoView({ block: 'nearest' });
  }, [active, choices]);

  const isTyped = range !== undefined;
  useLayoutEffect(() => {
    const menuBox = list.current;
    if (isTyped || !menuBox) return;
    menuBox.focus({ preventScroll: true });
    return () => {
      // Layout cleanup runs while the menu is still in the document, so its focus can still be
      // seen. If the focus has already gone elsewhere, it stays there.
      if (document.activeElement === menuBox) anchor.focus({ preventScroll: true });
    };
  }, [anchor, isTyped]);

  // The focused field or list names the highlighted row for screen readers. A button can't.
  const highlighted = choices[active]?.type;
  useLayoutEffect(() => {
    const focused = isTyped ? anchor : list.current;
    anchor.setAttribute('aria-controls', id);
    // This must match the id that each row gets below: the menu id "m" and the type "quote" give
    // "m-quote". With no choices, nothing is highlighted and the attribute stays off.
    if (highlighted) focused?.setAttribute('aria-activedescendant', `${id}-${highlighted}`);
    return () => {
      anchor.removeAttribute('aria-controls');
      focused?.removeAttribute('aria-activedescendant');
    };
  }, [anchor, isTyped, id, highlighted]);

  useEffect(() => {
    const watching = new AbortController();
    document.addEventListener(
      'pointerdown',
      (event) => {
        const path = event.composedPath();
        // A press on the button that opened the menu is left to that button. In typed mode the
        // anchor is the text field, and a press there does dismiss the menu.
        const isOwnButton = !range && path.includes(anchor);
        if (!isOwnButton && !(list.current && path.includes(list.current))) onDismiss();
      },
      { capture: true, signal: watching.signal },
    );
    return () => watching.abort();
  }, [anchor, range, onDismiss]);

  // Preventing the default of mousedown keeps the focus where it is, so a click on a row doesn't
  // take it from the text field.
  return (
    <div
      ref={list}
      id={id}
      className="block-menu"
      role="listbox"
      aria-label="Блоки письма"
      tabIndex={-1}
      onMouseDown={(event) => event.preventDefault()}
    >
      {choices.map((choice, index) => {
        const { type, label, description } = choice;
        const Icon = blockTypeIcon(choice);
        return (
          // biome-ignore lint/a11y/useKeyWithClickEvents: the field that owns the menu has the focus and the keys
          <div
            key={type}
            id={`${id}-${type}`}
            role="option"
            tabIndex={-1}
            className="block-option"
            aria-label={label}
            aria-selected={index === active}
            onClick={() => onChoose(type)}
          >
            <Icon aria-hidden="true" />
            <span>
              <b>{label}</b>
              <small>{description}</small>
            </span>
          </div>
        );
      })}
      {choices.length === 0 && (
        <p role="status" className="note">
          Блоки не найдены
        </p>
      )}
    </div>
  );
}

const CATEGORY_ICONS: Record<BlockCategory, LucideIcon> = {
  text: TextInitial,
  structure: TextInitial,
  list: List,
  media: Link,
  format: Type,
};
/**
 * Types that are left out here fall back to the icon of their category.
 */
const TYPE_ICONS: Partial<Record<ComposeBlockType, LucideIcon>> = {
  quote: Quote,
  divider: Minus,
  code: Code,
  preformatted: Code,
  table: Table,
  columns: Columns2,
  image: Image,
};

function blockTypeIcon({ type, category }: ComposeBlockTypeRow): LucideIcon {
  // The prefix covers all heading levels at once, before the maps are asked.
  if (type.startsWith('heading')) return Heading;
  return TYPE_ICONS[type] ?? CATEGORY_ICONS[category];
}
