/*
 * Types into a real `DateField` in the browser and checks the value it reports, with and without
 * Tabs between the parts. `Field` keeps that value in state and mirrors it in an `<output>`, which
 * the test finds by its implicit `status` role.
 */
import { useState } from 'react';
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { DateField } from './date-field.tsx';

function Field({ type }: { type: 'date' | 'datetime-local' }) {
  // Starts filled, so that parts skipped with Tab have something to keep: the fourth case retains
  // day 25, month 12 and hour 09.
  const [value, setValue] = useState(type === 'date' ? '2026-12-25' : '2026-12-25T09:00');
  return (
    <>
      <DateField label="Когда" type={type} value={value} onChange={setValue} />
      <output>{value}</output>
    </>
  );
}

// The same day in the order of every language.
test.each([
  { type: 'datetime-local', keys: '11112027 0330', value: '2027-11-11T03:30' },
  { type: 'datetime-local', keys: '11{Tab}11{Tab}2027{Tab}03{Tab}30', value: '2027-11-11T03:30' },
  { type: 'datetime-local', keys: '5{Tab}5{Tab}2026{Tab}9{Tab}5', value: '2026-05-05T09:05' },
  { type: 'datetime-local', keys: '{Tab}{Tab}2027{Tab}{Tab}45', value: '2027-12-25T09:45' },
  { type: 'date', keys: '01{Tab}01{Tab}2027', value: '2027-01-01' },
] as const)('$keys typed into a field of the type $type is $value', async ({ type, keys, value }) => {
  await render(<Field type={type} />);
  // Clicks near the left edge, so that typing starts at the first part.
  await page.getByLabelText('Когда').click({ position: { x: 14, y: 16 } });
  await userEvent.keyboard(keys);
  await expect.element(page.getByRole('status')).toHaveTextContent(value);
});
