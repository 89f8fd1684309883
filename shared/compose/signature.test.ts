import { expect, test } from 'vitest';
import { normalizeMessageSignature, normalizeSignatureSettings, type SignatureBlock } from './signature.ts';

const ID = '0f8fad5b-d9cb-469f-a165-70867728950e';
const FORM = 'Проверьте поля и формат подписи.';
const LINK = 'Для ссылки укажите адрес https://, http://, mailto: либо переменную сайта или личной ссылки.';
const IMAGE = 'Изображение подписи должно быть файлом PNG или JPEG размером до 48 КБ.';

const text = (value = 'С уважением') => ({ type: 'text', text: value, style: 'normal' });
const link = (href: string) => ({ type: 'link', text: '', href });
const image = (size: number, changes = {}) => {
  const content = `\x89PNG\r\n\x1a\n${'\0'.repeat(size - 8)}`;
  return { type: 'image', mimeType: 'image/png', content: btoa(content), alt: '', ...changes };
};
const settings = (blocks: unknown[], changes = {}) => ({
  templates: [{ id: ID, name: ' Рабочая ', blocks }],
  accounts: {},
  groups: {},
  ...changes,
});

test('settings are stored trimmed and sorted', () => {
  const accounts = { b: { templateId: null }, a: { templateId: ID, website: ' https://velmora.ru ' } };
  const result = normalizeSignatureSettings(settings([text(' С уважением \n')], { accounts }));
  expect(JSON.stringify(result)).toBe(
    JSON.stringify({
      templates: [{ id: ID, name: 'Рабочая', blocks: [text()] }],
      accounts: {
        a: { templateId: ID, title: '', website: 'https://velmora.ru', personalUrl: '' },
        b: { templateId: null, title: '', website: '', personalUrl: '' },
      },
      groups: {},
    }),
  );
});

test.each([
  ['{{website}}', true, false],
  ['mailto:{{email}}', true, true],
  ['{{email}}', false, false],
  ['javascript:alert(1)', false, false],
  ['https://user@velmora.ru', false, false],
  ['https://velmora.ru', true, true],
])('a link to %s is accepted in a template: %s, in a letter: %s', (href, inTemplate, inLetter) => {
  const template = () => normalizeSignatureSettings(settings([link(href)]));
  const letter = () => normalizeMessageSignature({ blocks: [link(href)] });
  if (inTemplate) template();
  else expect(template).toThrow(LINK);
  if (inLetter) letter();
  else expect(letter).toThrow(LINK);
});

test.each([
  ['21 templates', { templates: Array(21).fill({}) }, 'Можно сохранить до 20 шаблонов подписей.'],
  ['an empty template', settings([text(' ')]), FORM],
  ['three images', settings([image(9), image(9), image(9)]), FORM],
  ['an image of 48 KB and a byte', settings([image(49_153)]), IMAGE],
  ['an image of another type', settings([image(9, { mimeType: 'image/jpeg' })]), IMAGE],
  ['an image with line breaks in its text', settings([image(9, { content: 'iVBOR\nw0KGgo=' })]), IMAGE],
  ['an unknown template', settings([text()], { groups: { g: 'other' } }), FORM],
  [
    'half an address',
    settings([text()], { accounts: { a: { website: 'velmora.ru' } } }),
    'Укажите полный адрес',
  ],
  [
    'five large images',
    {
      ...settings([]),
      templates: Array.from({ length: 5 }, (_, n) => ({
        id: ID.replace('0f', `0${n}`),
        name: 'a',
        blocks: [image(49_152)],
      })),
    },
    'Общий размер подписей превышает 192 КБ.',
  ],
])('settings with %s are refused', (_, value, message) => {
  expect(() => normalizeSignatureSettings(value)).toThrow(message);
});

test('a letter without a signature differs from one with an empty signature', () => {
  const none: { choice: null; blocks: SignatureBlock[] } = { choice: null, blocks: [] };
  expect(normalizeMessageSignature(undefined)).toBeUndefined();
  expect(normalizeMessageSignature(none)).toEqual(none);
  expect(() => normalizeMessageSignature(null)).toThrow(FORM);
});
