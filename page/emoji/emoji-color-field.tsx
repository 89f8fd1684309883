import { ChevronDown, Smile } from 'lucide-react';
import { Activity, type KeyboardEvent, useId, useRef, useState } from 'react';
import type { Badge } from '../../shared/accounts/badge.ts';
import { TextField } from '../kit/controls/text-field.tsx';
import { EmojiBrowser } from './emoji-browser.tsx';
import { EMOJI_PLACEHOLDER } from './emoji-catalog.ts';
import { EmojiPalette } from './emoji-palette.tsx';
import './emoji.css';

/** The emoji and colour of a form. Empty texts mean that none is chosen. */
type EditedBadge = Required<Badge>;

export function editedBadge({ emoji = '', color = '' }: Badge = {}): EditedBadge {
  return { emoji, color };
}

type Props = { value: EditedBadge; onChange: (badge: EditedBadge) => void; disabled: boolean };

/** Chooses an emoji and a colour for an account, a group or a folder. */
export function EmojiColorField({ value, onChange, disabled }: Props) {
  const { emoji, color } = value;
  const changeEmoji = (changed: string) => onChange({ ...value, emoji: changed });
  // Undefined until the picker is opened for the first time. After that it stays mounted and keeps its search.
  const [open, setOpen] = useState<boolean>();
  const trigger = useRef<HTMLButtonElement>(null);
  const id = useId();
  const chosenColor = /^#[0-9a-f]{6}$/i.test(color) ? color.toUpperCase() : undefined;

  /** Escape closes the picker, not the dialog around it. */
  function onKeyDown(event: KeyboardEvent) {
    if (!open || event.key !== 'Escape') return;
    event.preventDefault();
    event.stopPropagation();
    setOpen(false);
    trigger.current?.focus();
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only listens for the Escape key of its controls
    <div className="emoji-field" onKeyDown={onKeyDown}>
      <div className="emoji-field-row">
        <TextField
          label="Эмодзи"
          maxLength={32}
          spellCheck={false}
          placeholder={EMOJI_PLACEHOLDER}
          value={emoji}
          disabled={disabled}
          onChange={changeEmoji}
        />
        <button
          ref={trigger}
          type="button"
          className="button"
          aria-expanded={open === true}
          aria-controls={open ? id : undefined}
          disabled={disabled}
          onClick={() => setOpen(!open)}
        >
          <span className="chip" style={{ '--chip': chosenColor }}>
            {emoji || <Smile />}
          </span>
          Выбрать эмодзи и цвет
          <ChevronDown />
        </button>
      </div>
      {open !== undefined && (
        <Activity mode={open ? 'visible' : 'hidden'}>
          <section id={id} className="emoji-picker" aria-label="Эмодзи и цвет">
            <EmojiPalette
              color={chosenColor}
              onChange={(changed) => onChange({ ...value, color: changed })}
              disabled={disabled}
            />
            <EmojiBrowser value={emoji} onChange={changeEmoji} disabled={disabled} />
          </section>
        </Activity>
      )}
    </div>
  );
}
