/*
 * Checks when the slider reports a scale: input events during a drag change only the percentage
 * shown, and the native change event reports the final value once.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { ScaleSlider } from './scale-slider.tsx';

test('the scale changes after dragging the slider, and with every key press', async () => {
  const onChange = vi.fn();
  await render(<ScaleSlider scale={100} onChange={onChange} />);
  const slider = page.getByRole('slider', { name: 'Масштаб интерфейса' });
  const input = slider.element() as HTMLInputElement;
  for (const value of [105, 110]) {
    input.valueAsNumber = value;
    input.dispatchEvent(new Event('input', { bubbles: true }));
    await expect.element(page.getByText(`${value}%`)).toBeVisible();
  }
  expect(onChange).not.toHaveBeenCalled();
  input.dispatchEvent(new Event('change', { bubbles: true }));
  expect(onChange.mock.calls).toEqual([[110]]);

  // The mock never updates the `scale` prop, so after the release the slider is back at 100. One
  // step left therefore gives 95, not 105.
  input.focus();
  await userEvent.keyboard('{ArrowLeft}');
  expect(onChange).toHaveBeenLastCalledWith(95);
});
