import { useState } from 'react';
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { DateField } from './date-field.tsx';

function Field({ type, initial }: { type: 'date' | 'datetime-local'; initial: string }) {
  const [value, setValue] = useState(initial);
  return (
    <>
      <DateField label="Когда" type={type} value={value} onChange={setValue} />
      <output>{value}</output>
    </>
  );
}

const FULL = '2026-12-25T09:00';

// The same day in every order of date parts, with 24 and 12 hours.
test.each([
  { initial: FULL, keys: '11112027 0330', value: '2027-11-11T03:30' },
  { initial: FULL, keys: '11{Tab}11{Tab}2027{Tab}03{Tab}30', value: '2027-11-11T03:30' },
  { initial: FULL, keys: '5{Tab}5{Tab}2026{Tab}9{Tab}5', value: '2026-05-05T09:05' },
  { initial: FULL, keys: '{Tab}{Tab}2027{Tab}{Tab}45', value: '2027-12-25T09:45' },
  { initial: '', keys: '11112027{Tab}0930a', value: '2027-11-11T09:30' },
  { initial: '', keys: '5{Tab}5{Tab}2027{Tab}9{Tab}30a', value: '2027-05-05T09:30' },
  { initial: '2026-12-25', keys: '01{Tab}01{Tab}2027', value: '2027-01-01' },
])('$keys typed into a field with "$initial" is $value', async ({ initial, keys, value }) => {
  await render(<Field type={initial.length === 10 ? 'date' : 'datetime-local'} initial={initial} />);
  await page.getByLabelText('Когда').click({ position: { x: 14, y: 16 } });
  await userEvent.keyboard(keys);
  await expect.element(page.getByRole('status')).toHaveTextContent(value);
});
