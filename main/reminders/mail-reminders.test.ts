/*
 * Joins real local reminders with a switched-off cloud side over an in-memory profile, and checks
 * that a reminder falling due while the program closes isn't lost. The test body steers both sides
 * through two shared variables: a clock read by the local reminders and a closing flag read by the
 * combined ones.
 */
import { expect, test, vi } from 'vitest';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import { validateAccount } from '../accounts/mail-account.ts';
import { createLocalMailReminders } from './local-mail-reminders.ts';
import { createMailReminders } from './mail-reminders.ts';
import { createDesktopMailReminders } from './service-mail-reminders.ts';

test('a reminder that is due while the program closes is announced after the next start', async () => {
  const account = validateAccount({ id: 'a', provider: 'mailru', email: 'anna@mail.ru', password: 'x' });
  const { load, mutate } = createProfileInMemory({ accounts: [account] });
  let time = Date.now();
  let isEnding = true;
  const shown = vi.fn();
  const reminders = createMailReminders({
    load,
    local: createLocalMailReminders({
      load,
      mutate,
      resolve: async () => {},
      markUnread: async () => ({ ok: true }),
      findPresentPlace: async () => undefined,
      now: () => time,
    }),
    cloud: createDesktopMailReminders({
      load,
      mutate,
      origin: 'https://sync.example',
      fetchImpl: fetch,
      gmail: { reminderEmailId: vi.fn(), resolveMailReminder: vi.fn() },
      enabled: () => false,
    }),
    queue: { placeOnServer: (_profile, _account, place) => place },
    // Like the desktop: a closing window shows no notifications.
    notify: ({ showNative }) => !isEnding && showNative && shown(),
    isEnding: () => isEnding,
  });
  await reminders.operations.createMailReminder({
    syncOwner: ':local',
    id: crypto.randomUUID(),
    dueAt: new Date(time + 60_000).toISOString(),
    message: { accountId: 'a', folder: 'INBOX', uid: 1, uidValidity: '7' },
  });
  // The reminder is due after 60 seconds and the clock jumps by 120, so this first poll finds it
  // due while `isEnding` is still true. It must not be recorded as shown here.
  time += 120_000;
  await reminders.poll(() => true);
  isEnding = false;
  await reminders.poll(() => true);
  // The extra poll proves that the showing is remembered: the count must stay at one.
  await reminders.poll(() => true);
  expect(shown).toHaveBeenCalledOnce();
});
