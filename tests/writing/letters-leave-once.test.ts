/*
 * Plays random lists of letter steps in a temporary folder and expects that none ends with a
 * fault.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import fc from 'fast-check';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { LETTER_STEPS, writeLetters } from './write-letters.ts';

// A run that throws halfway must not leave its fake clock to whatever runs next.
afterEach(() => {
  vi.useRealTimers();
});

test('whatever fails, a letter leaves once, as it was written and only when it was wished, and none is lost', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'letters-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  await fc.assert(
    fc.asyncProperty(LETTER_STEPS, async (steps) => {
      // The runs share one folder, which is removed only after the last.
      const { faults, log } = await writeLetters(steps, folder);
      expect(faults, log.join('\n')).toEqual([]);
    }),
    // The same runs each time: what fails was broken by a change, not by chance.
    { numRuns: 25, seed: 20_261_225 },
  );
});
