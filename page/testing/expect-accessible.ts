import axe from 'axe-core';
import { expect } from 'vitest';

/** For tests: names what a screen reader can't follow and what is hard to read on the screen as it is now. */
export async function expectAccessible(): Promise<void> {
  // A colour on its way to another, or a text that fades in, would be measured as it is at that moment.
  const fading = document
    .getAnimations()
    .filter(({ effect }) => effect?.getComputedTiming().endTime !== Infinity);
  await Promise.allSettled(fading.map(({ finished }) => finished));
  const { violations } = await axe.run(document, { runOnly: ['wcag2a', 'wcag2aa', 'wcag21aa'] });
  expect(violations.map(({ id, nodes }) => `${id}: ${nodes.map(({ html }) => html).join(' ')}`)).toEqual([]);
}
