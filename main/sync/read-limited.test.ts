import { expect, test } from 'vitest';
import { readLimited } from './read-limited.ts';

test('a reply is read up to the limit and no further', async () => {
  expect(await readLimited(new Response('"1234"'), 6)).toBe('1234');
  const tooLarge = 'Ответ сервера превышает допустимый размер.';
  await expect(readLimited(new Response('"12345"'), 6)).rejects.toThrow(tooLarge);

  let cancelled = false;
  const endless = new ReadableStream({
    cancel() {
      cancelled = true;
    },
  });
  const announced = new Response(endless, { headers: { 'content-length': '7' } });
  await expect(readLimited(announced, 6)).rejects.toThrow(tooLarge);
  expect(cancelled).toBe(true);
  await expect(readLimited(new Response(''))).rejects.toThrow('Сервер синхронизации вернул неверный ответ.');
});
