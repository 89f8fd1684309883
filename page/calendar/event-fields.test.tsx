import { useState } from 'react';
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { EventFields } from './event-fields.tsx';
import type { CalendarEventForm } from './event-form.ts';

const INITIAL: CalendarEventForm = {
  ...{ title: 'Встреча', location: '', description: '' },
  ...{ allDay: false, start: '2026-12-25T09:00:00', end: '2026-12-25T10:00:00' },
};

function Editor({ onForm }: { onForm: (form: CalendarEventForm) => void }) {
  const [form, setForm] = useState(INITIAL);
  const change = (changed: CalendarEventForm) => {
    setForm(changed);
    onForm(changed);
  };
  return <EventFields form={form} disabled={false} onChange={change} />;
}

test('typing a new start moves the end along once', async () => {
  const forms: CalendarEventForm[] = [];
  await render(<Editor onForm={(form) => forms.push(form)} />);

  await page.getByLabelText('Начало').click({ position: { x: 14, y: 16 } });
  // The same day in every order of date parts.
  await userEvent.keyboard('11112027 0330');
  expect(forms.at(-1)).toMatchObject({ start: '2027-11-11T03:30', end: '2027-11-11T04:30:00' });
  expect(forms.filter(({ end }) => !/^202[67]-/.test(end))).toEqual([]);

  // A typed end stays when the start changes, as long as it is later. The event's length changes with it.
  await page.getByLabelText('Окончание').click({ position: { x: 14, y: 16 } });
  await userEvent.keyboard('12122027');
  await page.getByLabelText('Начало').click({ position: { x: 14, y: 16 } });
  await userEvent.keyboard('12122027');
  expect(forms.at(-1)).toMatchObject({ start: '2027-12-12T03:30', end: '2027-12-12T04:30' });
  await page.getByLabelText('Место').click();
  await page.getByLabelText('Начало').click({ position: { x: 14, y: 16 } });
  await userEvent.keyboard('01012028');
  expect(forms.at(-1)).toMatchObject({ start: '2028-01-01T03:30', end: '2028-01-01T04:30:00' });
});
