import { Check } from 'lucide-react';
import { useRef, useState } from 'react';
import { handleGridArrowKeys } from '../kit/lists/grid-keys.ts';

const EMOJI_PALETTE = [
  ['#C2185B', '#6A1B9A', '#4527A0', '#283593', '#0277BD', '#00838F', '#00695C', '#2E7D32', '#827717'],
  ['#F9A825', '#EF6C00', '#C62828', '#BF360C', '#5D4037', '#455A64', '#E91E63', '#9C27B0', '#673AB7'],
  ['#3F51B5', '#039BE5', '#00ACC1', '#00897B', '#43A047', '#C0CA33', '#FDD835', '#FFB300', '#E53935'],
  ['#F4511E', '#757575', '#78909C', '#F06292', '#BA68C8', '#9575CD', '#7986CB', '#4FC3F7', '#4DD0E1'],
  ['#4DB6AC', '#81C784', '#DCE775', '#FFF176', '#FFD54F', '#E57373', '#FF8A65', '#BCAAA4', '#E0E0E0'],
].flat();
const DEFAULT_CUSTOM_COLOR = '#2563EB';

type Props = {
  /** #RRGGBB in upper case. */
  color: string | undefined;
  onChange: (color: string) => void;
  disabled: boolean;
};

export function EmojiPalette({ color, onChange, disabled }: Props) {
  const [focused, setFocused] = useState<string>();
  const chosen = color && EMOJI_PALETTE.includes(color) ? color : undefined;
  const reachable = focused ?? chosen ?? EMOJI_PALETTE[0];
  /** Whether a colour was set when the browser's colour dialog was opened. */
  const hadColor = useRef(true);

  function chooseOwn(own: string) {
    // When the browser's dialog is cancelled, it reports its initial colour, which the user didn't choose.
    onChange(!hadColor.current && own === DEFAULT_CUSTOM_COLOR ? '' : own);
  }

  return (
    <>
      <div className="picker-heading">
        <b>Цвет значка</b>
        <button
          type="button"
          className="button plain"
          disabled={disabled || !color}
          onClick={() => onChange('')}
        >
          Сбросить цвет
        </button>
      </div>
      <div role="group" className="emoji-palette" aria-label="Палитра цветов" onKeyDown={handleGridArrowKeys}>
        {EMOJI_PALETTE.map((swatch) => (
          <button
            key={swatch}
            type="button"
            style={{ background: swatch }}
            title={swatch}
            aria-label={`Цвет ${swatch}`}
            aria-pressed={swatch === chosen}
            tabIndex={swatch === reachable ? 0 : -1}
            disabled={disabled}
            onFocus={() => setFocused(swatch)}
            onClick={() => onChange(swatch)}
          >
            {swatch === chosen && <Check />}
          </button>
        ))}
        <input
          type="color"
          title="Свой цвет"
          aria-label="Свой цвет"
          value={(color ?? DEFAULT_CUSTOM_COLOR).toLowerCase()}
          disabled={disabled}
          onClick={() => {
            hadColor.current = color !== undefined;
          }}
          onChange={({ target }) => chooseOwn(target.value.toUpperCase())}
        />
      </div>
    </>
  );
}
