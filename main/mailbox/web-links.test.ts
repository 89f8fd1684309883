import { expect, test } from 'vitest';
import { createWebLinks } from './web-links.ts';

test('only plain web addresses reach the browser', async () => {
  const opened: string[] = [];
  const { openExternal } = createWebLinks({ openAddress: async (address) => void opened.push(address) });
  await openExternal('https://example.com/письмо');
  for (const address of ['mailto:a@example.com', 'file:///etc/passwd', 'https://anna@example.com', 'нет']) {
    await expect(openExternal(address)).rejects.toThrow('Разрешены только веб-ссылки.');
  }
  expect(opened).toEqual(['https://example.com/%D0%BF%D0%B8%D1%81%D1%8C%D0%BC%D0%BE']);
});
