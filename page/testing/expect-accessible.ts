import axe from 'axe-core';
import { expect } from 'vitest';

/** Voice control presses a button by the text on it, so that text must be in its name. These differ on purpose: */
const NAMED_OTHERWISE = [
  '.rail-entry', // An account is named by its address, and the list of accounts by what a click does.
  '.compose-button', // The keys on it are no part of its name,
  '.folder-entry', // nor are the counts of a folder,
  '.message-row-open', // the date and the beginning of a letter,
  '.block-option', // and what a block is for.
];
axe.configure({
  rules: [{ id: 'label-content-name-mismatch', selector: `:not(${NAMED_OTHERWISE.join(', ')})` }],
});

/** Fails with a list of accessibility problems on the current screen. */
export async function expectAccessible(): Promise<void> {
  // Contrast would be measured in the middle of a transition, so wait for transitions to end.
  const fading = document
    .getAnimations()
    .filter(({ effect }) => effect?.getComputedTiming().endTime !== Infinity);
  await Promise.allSettled(fading.map(({ finished }) => finished));
  const { violations } = await axe.run(document, { runOnly: ['wcag2a', 'wcag2aa', 'wcag21a', 'wcag21aa'] });
  expect(violations.map(({ id, nodes }) => `${id}: ${nodes.map(({ html }) => html).join(' ')}`)).toEqual([]);
}
