import { expect, test } from 'vitest';
import { mailError } from '../kit/mail-error.ts';
import { profileUnusable } from './desktop-failures.ts';

test.each([
  { code: 'ENOSPC', text: 'На диске закончилось место: /home/anna/mail.' },
  { code: 'EROFS', text: 'Папка профиля недоступна для записи: /home/anna/mail.' },
])('a profile folder that fails with $code is explained to the user', ({ code, text }) => {
  const cause = Object.assign(new Error(`${code}: mkdir`), { code, syscall: 'mkdir' });
  expect(mailError(profileUnusable('/home/anna/mail', cause))).toContain(text);
});
