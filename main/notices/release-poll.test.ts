/*
 * Drives one poll through a sequence of replies, with the profile kept in memory between the
 * calls.
 */
import { expect, test } from 'vitest';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import { createReleasePoll } from './release-poll.ts';

const page = (version: string) => `https://velmora-mail.invalid/releases/${version}`;

test('each new version is announced once with its own page, if the desktop can show notifications', async () => {
  let release: unknown;
  const shown: string[] = [];
  let hasNotices = false;
  const poll = createReleasePoll({
    ...createProfileInMemory(),
    fetchImpl: async () => (release ? Response.json(release) : new Response(null, { status: 204 })),
    version: '1.4.2',
    canNotify: async () => hasNotices,
    notify: async ({ title }) => shown.push(title),
  });
  const see = async (version: string, url = page(version)) => {
    release = { version, url };
    await poll(() => true);
  };
  await poll(() => true);
  await see('1.4.2');
  // The desktop can't show notifications yet, so 1.5.0 is not recorded and can still be announced
  // below.
  await see('1.5.0');
  hasNotices = true;
  // Refused for its address, which also leaves 1.10.0 unrecorded.
  await see('1.10.0', 'https://elsewhere.example/1.10.0');
  // The second 1.5.0 is equal to the recorded version, 1.10.0 is higher because its parts compare
  // as numbers, and 1.9.9 is lower again.
  for (const version of ['1.5.0', '1.5.0', '1.10.0', '1.9.9']) await see(version);
  expect(shown).toEqual(['Доступна версия 1.5.0', 'Доступна версия 1.10.0']);
  await expect(see('1.05.0')).rejects.toThrow('Некорректная версия обновления.');
});
