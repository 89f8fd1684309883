import { expect, test } from 'vitest';
import { CONTACT_FILE_LIMITS, parseContactsFile } from './contacts-file.ts';

const bytes = (text: string) => new TextEncoder().encode(text);
const people = (text: string) =>
  parseContactsFile(bytes(text)).contacts.map(({ name, email }) => `${name} <${email}>`);

test.each([
  {
    book: 'a well-known one in English',
    file: '\ufeffName,Given Name,E-mail 1 - Type,E-mail 1 - Value,E-mail 2 - Value\r\n"Белова, Анна",Анна,* Home,anna@a.ru,b@a.ru\r\n',
    expected: ['Белова, Анна <anna@a.ru>', 'Белова, Анна <b@a.ru>'],
  },
  {
    book: 'a well-known one in Russian',
    file: 'Обращение;Имя;Отчество;Фамилия;Адрес электронной почты;Адрес эл. почты 2\n;Анна;Ивановна;Белова;anna@a.ru;\n',
    expected: ['Анна Ивановна Белова <anna@a.ru>'],
  },
  {
    book: 'cells with line ends, quotes and separators',
    file: 'Name,Email\n"Анна ""Аня""\nБелова" ,anna@a.ru\n\n,,\n',
    expected: ['Анна "Аня" Белова <anna@a.ru>'],
  },
  {
    book: 'vCard 3.0 with folded lines',
    file: 'BEGIN:VCARD\r\nVERSION:3.0\r\nN:Белова;Анна;;;\r\nitem1.EMAIL;TYPE="a:b",INTERNET:ann\r\n a@a.ru\r\nEND:VCARD\r\n',
    expected: ['Анна Белова <anna@a.ru>'],
  },
  {
    book: 'vCard 4.0 with several addresses',
    file: 'BEGIN:VCARD\nVERSION:4.0\nFN:Студия\\, Север\nEMAIL:mailto:a@b.ru\nEMAIL:A@b.ru\nEND:VCARD\n',
    expected: ['Студия, Север <a@b.ru>'],
  },
])('an export of $book is read', ({ file, expected }) => {
  expect(people(file)).toEqual(expected);
});

test('a name with a million accents is read quickly', () => {
  const accents = '\u0300\u0316'.repeat(500_000);
  expect(people(`Name,Email\nАнна${accents},anna@a.ru`)).toEqual([
    expect.stringMatching(/^Анна.{116} <anna@a\.ru>$/),
  ]);
});

test('contacts without a valid address are counted as skipped', () => {
  const rows = [
    'Без адреса,',
    'Плохой,кто-то',
    'Анна,anna@a.ru',
    'Снова Анна,ANNA@a.ru',
    'Лишнее,b@a.ru,ещё',
  ];
  expect(parseContactsFile(bytes(`Name,Email\n${rows.join('\n')}`))).toMatchObject({
    contacts: [{ name: 'Анна' }],
    skipped: 3,
    duplicates: 1,
  });
});

const row = 'a@b.ru\n';
test.each([
  { code: 'FORMAT', file: bytes('Имя,Телефон\nАнна,1') },
  { code: 'FORMAT', file: bytes('') },
  { code: 'FORMAT', file: bytes('Email\n"a@b.ru') },
  { code: 'FORMAT', file: bytes('BEGIN:VCARD\nVERSION:2.1\nEMAIL:a@b.ru\nEND:VCARD') },
  { code: 'ENCODING', file: new Uint8Array([0xc0, 0xe0, 0x2c]) },
  { code: 'ENCODING', file: bytes('Email\0') },
  { code: 'LIMIT', file: new Uint8Array(CONTACT_FILE_LIMITS.maxBytes + 1) },
  { code: 'LIMIT', file: bytes(`Email\n${row.repeat(3001)}`) },
  { code: 'LIMIT', file: bytes(`Email${','.repeat(256)}`) },
])('an unusable file is refused with $code', ({ code, file }) => {
  expect(() => parseContactsFile(file)).toThrow(
    expect.objectContaining({ code: `ADDRESS_BOOK_IMPORT_${code}` }),
  );
});
