import { beforeEach, expect, test } from 'vitest';
import { createProfileInMemory, type ProfileInMemory } from '../../tests/profile-in-memory.ts';
import { createAnnouncementPoll } from './announcement-poll.ts';

let store: ProfileInMemory;
let page: unknown;
let asked: string[];
let shown: unknown[];
let hasNotices: boolean;
let poll: ReturnType<typeof createAnnouncementPoll>;

beforeEach(() => {
  store = createProfileInMemory({
    sync: { email: ' Anna@Example.org', token: 'one', serverUrl: 'https://s' },
  });
  [page, asked, shown, hasNotices] = [undefined, [], [], true];
  poll = createAnnouncementPoll({
    ...store,
    async request(_session, endpoint) {
      asked.push(endpoint);
      return page;
    },
    canNotify: async () => hasNotices,
    notify: async ({ id, title, url }) => shown.push([id, title, url]),
  });
});
const news = (id: number, more: object = {}) => ({
  id,
  title: ` Новость\n${id}`,
  body: 'Текст',
  url: null,
  ...more,
});

test('news is shown once, in its order, with safe addresses only', async () => {
  page = {
    announcements: [news(5), news(7, { url: 'https://velmora.example/7' }), news(9, { url: 'http://x.y' })],
  };
  await poll(() => true);
  await poll(() => true).catch(() => {});
  expect(shown).toEqual([
    [5, 'Новость 5', null],
    [7, 'Новость 7', 'https://velmora.example/7'],
    [9, 'Новость 9', null],
  ]);
  expect(asked).toEqual(['/v1/announcements?after=0', '/v1/announcements?after=9']);
});

test.each([
  [[news(5), news(7), news(6)]],
  [[news(0)]],
  [[news(5, { title: 'я'.repeat(81) })]],
  [[news(5, { body: ' ' })]],
])('an invalid page never hides an announcement for good (%#)', async (announcements) => {
  page = { announcements };
  await expect(poll(() => true)).rejects.toThrow('Некорректный ответ сервера с объявлениями.');
  page = { announcements: [news(5)] };
  await poll(() => true);
  expect(shown).toHaveLength(1);
});

test("announcements wait if the desktop can't show notifications", async () => {
  page = { announcements: [news(5)] };
  hasNotices = false;
  await poll(() => true);
  hasNotices = true;
  await poll(() => true);
  expect(shown).toHaveLength(1);
});

test('nothing is shown after signing out or in quiet hours', async () => {
  page = { announcements: [news(5)] };
  await poll(() => asked.length === 0);
  expect(shown).toEqual([]);
  const now = new Date();
  const time = (hours: number) => `${String((now.getHours() + hours + 24) % 24).padStart(2, '0')}:00`;
  await store.mutate((profile) => {
    const quiet = { quietEnabled: true, quietStart: time(0), quietEnd: time(2) };
    profile.notificationPreferences = { accountIds: [], showPreview: true, ...quiet };
  });
  await poll(() => true);
  expect([shown, asked]).toEqual([[], ['/v1/announcements?after=0']]);
});
