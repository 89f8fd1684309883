import { expect, test } from 'vitest';
import {
  checkNotificationPreferences,
  isQuietTime,
  notificationPreferences,
} from './notification-preferences.ts';

const accounts = [{ id: 'a' }, { id: 'b' }];
const night = {
  accountIds: ['a'],
  quietEnabled: true,
  quietStart: '22:00',
  quietEnd: '08:00',
  showPreview: false,
};

test.each([
  { hours: night, time: '21:59', quiet: false },
  { hours: night, time: '22:00', quiet: true },
  { hours: night, time: '07:59', quiet: true },
  { hours: night, time: '08:00', quiet: false },
  { hours: { ...night, quietStart: '09:00', quietEnd: '17:00' }, time: '17:00', quiet: false },
  { hours: { ...night, quietEnabled: false }, time: '23:00', quiet: false },
])('$time is quiet between $hours.quietStart and $hours.quietEnd: $quiet', ({ hours, time, quiet }) => {
  expect(isQuietTime(hours, new Date(`2025-07-01T${time}:30`))).toBe(quiet);
});

test('stored preferences are repaired, saved ones are refused', () => {
  const damaged = { accountIds: ['b', 'gone', 'b'], quietEnabled: 1, quietStart: '7:00', quietEnd: '24:00' };
  expect(notificationPreferences(damaged, accounts)).toEqual({
    ...night,
    accountIds: ['b'],
    quietEnabled: false,
  });
  expect(checkNotificationPreferences({ ...night, accountIds: ['gone'] }, accounts).accountIds).toEqual([]);
  const refused = [undefined, { ...night, quietEnd: '22:00' }, { ...night, accountIds: ['a', 'b', 'c'] }];
  for (const value of [...refused, damaged]) {
    expect(() => checkNotificationPreferences(value, accounts)).toThrow('Проверьте аккаунты и время');
  }
});
