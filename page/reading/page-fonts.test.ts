/*
 * Checks that pageFonts recovers from a failed load and fetches nothing more after a successful
 * one.
 */
import { expect, test, vi } from 'vitest';
import { pageFonts } from './page-fonts.ts';

test('a font that could not be loaded is loaded again for the next letter, and then kept', async () => {
  // Only the first request is answered with 500; the later ones reach the real fetch.
  const fetching = vi.spyOn(window, 'fetch').mockResolvedValueOnce(new Response('', { status: 500 }));
  await expect(pageFonts()).rejects.toThrow('500');
  const fonts = await pageFonts();
  expect(fonts.map(({ data }) => data.byteLength > 10_000)).toEqual([true, true]);
  const requests = fetching.mock.calls.length;
  expect(await pageFonts()).toBe(fonts);
  expect(fetching).toHaveBeenCalledTimes(requests);
  fetching.mockRestore();
});
