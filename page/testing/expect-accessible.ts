import axe from 'axe-core';
import { expect } from 'vitest';

/** Fails with a list of accessibility problems on the current screen. */
export async function expectAccessible(): Promise<void> {
  // Contrast would be measured in the middle of a transition, so wait for transitions to end.
  const fading = document
    .getAnimations()
    .filter(({ effect }) => effect?.getComputedTiming().endTime !== Infinity);
  await Promise.allSettled(fading.map(({ finished }) => finished));
  const { violations } = await axe.run(document, { runOnly: ['wcag2a', 'wcag2aa', 'wcag21aa'] });
  expect(violations.map(({ id, nodes }) => `${id}: ${nodes.map(({ html }) => html).join(' ')}`)).toEqual([]);
}
