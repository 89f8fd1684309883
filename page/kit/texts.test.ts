/*
 * Checks the pure text helpers with fixed inputs and exact results: error messages, Russian
 * formats, search hits and snippets. The cases concentrate on limits, such as the last byte before
 * a larger unit, blank input and ranges that touch.
 */
import { expect, test } from 'vitest';
import { accountInitials, formatAttachmentSize, formatByteSize, formatListDate, pluralRu } from './format.ts';
import { buildSearchSnippet, mergedHitRanges, searchHitRanges } from './lists/search-hits.ts';
import { errorMessage } from './process/error-message.ts';

/**
 * A copy of the unexported default in `error-message.ts`; both must change together.
 */
const fallback = 'Не удалось выполнить действие. Попробуйте ещё раз.';

test.each([
  [new Error("Error invoking remote method 'readMessage': Error: Почта не найдена."), 'Почта не найдена.'],
  [new Error("Error invoking remote method 'readMessage': Почта не найдена."), 'Почта не найдена.'],
  [new Error('Нет связи'), 'Нет связи'],
  [
    { name: 'VelmoraDraftError', code: 'draft_conflict', message: 'Черновик изменился' },
    'Черновик изменился',
  ],
  [{ name: 'VelmoraDraftError', message: 7 }, fallback],
  ['текст', fallback],
  [null, fallback],
])('a failure becomes one text for the user: %s', (failure, text) => {
  expect(errorMessage(failure)).toBe(text);
});

test('sizes, initials, counts and dates have the usual Russian form', () => {
  // Kilobytes are rounded up, so 1025 bytes give 2 КБ, and 1 048 575 still shows as 1024 КБ
  // because megabytes start at exactly 1024 × 1024.
  const sizes = [0, 1023, 1024, 1025, 1_048_575, 1_048_576, 1_572_864].map(formatAttachmentSize);
  expect(sizes).toEqual(['0 Б', '1023 Б', '1 КБ', '2 КБ', '1024 КБ', '1.0 МБ', '1.5 МБ']);
  // Here 1536 keeps its fraction as 1,5. Petabytes are the largest unit, so 1024 ** 6 gives 1024
  // of them, grouped with a no-break space.
  expect([null, 0, 1023, 1536, 3 * 1024 ** 3, 1024 ** 6].map(formatByteSize)).toEqual([
    'Неизвестно',
    '0\u00a0Б',
    '1\u00a0023\u00a0Б',
    '1,5\u00a0КБ',
    '3\u00a0ГБ',
    '1\u00a0024\u00a0ПБ',
  ]);
  // The emoji takes two UTF-16 units and must not be cut in half.
  expect(['  почта   для работы ', 'x', '  ', '😀 мир'].map(accountInitials)).toEqual([
    'ПД',
    'X',
    'M',
    '😀М',
  ]);
  expect([1, 3, 5, 21].map((n) => pluralRu(n, 'письмо', 'письма', 'писем'))).toEqual([
    '1 письмо',
    '3 письма',
    '5 писем',
    '21 письмо',
  ]);
  // Months count from 0, so this is 5 March.
  const now = new Date(2026, 2, 5, 18, 0);
  const dates = [new Date(2026, 2, 5, 9, 41).toISOString(), new Date(2026, 2, 3).toISOString(), 'нет'];
  // The same day shows the time, an earlier day the date, and an unreadable date nothing.
  expect(dates.map((date) => formatListDate(date, now))).toEqual(['09:41', '3 мар.', '']);
  const month = new Intl.DateTimeFormat('ru', { day: 'numeric', month: 'short' });
  const year = Array.from({ length: 12 }, (_, index) => new Date(2025, index, 7));
  expect(year.map((date) => formatListDate(date.toISOString(), now))).toEqual(year.map(month.format));
});

test('search words are found literally, in any case and across line breaks', () => {
  const found = (text: string, query: string) =>
    searchHitRanges(text, query).map(({ start, end }) => text.slice(start, end));
  // One space in the query matches a run of spaces or a line break.
  expect(found('Вот СЧЁТ  за\nмарт и ещё', 'счёт за март')).toEqual(['СЧЁТ  за\nмарт']);
  expect(found('axb a.b a-b/c', 'a.b')).toEqual(['a.b']);
  expect(found('a-b/c', 'a-b/c')).toEqual(['a-b/c']);
  expect(found('что угодно', '   ')).toEqual([]);
  // Hits 0–3 and 1–4 overlap and merge into 0–4. Hits 0–2 and 2–4 only touch, so they stay apart.
  expect(mergedHitRanges('abcde', 'abc', 'bcd')).toEqual([{ start: 0, end: 4 }]);
  expect(mergedHitRanges('abcd', 'ab', 'cd')).toHaveLength(2);
});

test('a snippet shows the hit with a little text around it', () => {
  const text = `${'начало '.repeat(15)}Смета ${'и дальше '.repeat(20)}`;
  const snippet = buildSearchSnippet(text, 'смета') ?? '';
  expect(snippet).toMatch(/^…начало .*Смета и дальше .*…$/);
  // The terms are an ellipsis, 24 characters before the hit, its 5 letters, 90 after it and
  // another ellipsis.
  expect(snippet.length).toBeLessThanOrEqual(1 + 24 + 5 + 90 + 1);
  expect(buildSearchSnippet('Смета готова', 'смета')).toBe('Смета готова');
  expect(buildSearchSnippet('Смета готова', 'нет')).toBeUndefined();
});
