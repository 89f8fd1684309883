/*
 * Measures the contrast of text and background in a real browser page, for each combination of
 * theme and accent. Each one is applied to the document, then paint reads the resulting colours
 * through a canvas pixel and luminance turns them into brightness. Pairs that are too pale are
 * collected, so one run reports them all.
 */
import { expect, test } from 'vitest';
import {
  APPEARANCE_ACCENTS,
  APPEARANCE_THEMES,
  applyAppearance,
  DEFAULT_APPEARANCE,
} from '../../model/appearance.ts';

/** Pairs of text and background variables used on the screen. */
const PAIRS = [
  ['--text', '--surface'],
  ['--muted', '--surface'],
  ['--muted-strong', '--press'],
  ['--muted-strong', '--accent-soft'],
  ['--muted-strong', '--accent-soft-hover'],
  ['--muted-strong', '--side'],
  ['--muted-strong', '--rail'],
  ['--accent', '--surface'],
  ['--accent', '--accent-soft'],
  ['--accent-strong', '--accent-tint', '--side'],
  ['--accent-strong', '--accent-soft-hover'],
  ['--danger', '--danger-soft'],
  ['--on-danger', '--danger'],
  ['--on-fill', '--fill'],
  ['--search-hit-fg', '--search-hit-bg'],
] as const;

/**
 * One shared context serves each call of paint.
 */
const canvas = document.createElement('canvas').getContext('2d', { willReadFrequently: true });

/** Blends colours over one another as the screen does. */
function paint(...variables: string[]): number[] {
  if (!canvas) throw new Error('no canvas');
  const probe = document.body.appendChild(document.createElement('i'));
  // The order matters: the lowest layer comes first. The pixel isn't cleared between calls, so
  // that layer has to be opaque to cover the previous result.
  for (const variable of variables) {
    // A canvas can't resolve var(), so the probe element turns the variable into a computed
    // colour.
    probe.style.color = `var(${variable})`;
    canvas.fillStyle = getComputedStyle(probe).color;
    canvas.fillRect(0, 0, 1, 1);
  }
  probe.remove();
  return [...canvas.getImageData(0, 0, 1, 1).data.slice(0, 3)];
}

function luminance(colour: number[]): number {
  const [red = 0, green = 0, blue = 0] = colour.map((value) => {
    const part = value / 255;
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

test('text is readable in every theme with every accent', () => {
  const pale: string[] = [];
  for (const { id: theme } of APPEARANCE_THEMES) {
    for (const { id: accent } of APPEARANCE_ACCENTS) {
      applyAppearance({ ...DEFAULT_APPEARANCE, theme, accent }, false);
      // A third entry names the layer under a translucent background, such as --side under
      // --accent-tint.
      for (const [text, background, below = '--surface'] of PAIRS) {
        const behind = luminance(paint(below, background));
        const front = luminance(paint(below, background, text));
        // Black on white gives 1.05 / 0.05 = 21, equal colours give 1.
        const contrast = (Math.max(front, behind) + 0.05) / (Math.min(front, behind) + 0.05);
        if (contrast < 4.5) pale.push(`${theme} ${accent}: ${text} on ${background} ${contrast.toFixed(2)}`);
      }
    }
  }
  expect(pale).toEqual([]);
});
