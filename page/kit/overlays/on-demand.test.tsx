/*
 * Runs `onDemand` with a loader that fails once, inside a `FailureGuard`, and checks that the
 * failure stays within the guard and isn't remembered.
 */
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { FailureGuard } from './failure-guard.tsx';
import { onDemand } from './on-demand.tsx';

test("a dialog that can't be loaded doesn't affect the rest of the window and opens at a later try", async () => {
  const load = vi
    .fn<() => Promise<{ default: () => string }>>()
    .mockRejectedValueOnce(new TypeError('Failed to fetch dynamically imported module'))
    .mockResolvedValue({ default: () => 'Календарь' });
  const Dialog = onDemand(load);
  const onFailure = vi.fn();
  const window = (opening: number) => (
    <>
      <p>Письма</p>
      <FailureGuard key={opening} onFailure={onFailure}>
        <Dialog />
      </FailureGuard>
    </>
  );
  const screen = await render(window(1));
  await expect.poll(() => onFailure.mock.calls.length).toBe(1);
  await expect.element(screen.getByText('Письма')).toBeVisible();
  // The new key mounts guard and dialog afresh, which clears the failure in both and calls `load`
  // a second time.
  await screen.rerender(window(2));
  await expect.element(screen.getByText('Календарь')).toBeVisible();
  expect(load).toHaveBeenCalledTimes(2);
});
