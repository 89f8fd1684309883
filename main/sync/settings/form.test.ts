import fc from 'fast-check';
import { expect, test } from 'vitest';
import { randomSettings } from '../../../tests/random-settings.ts';
import { validateAccount } from '../../accounts/mail-account.ts';
import { settingsOf } from './profile-settings.ts';
import { namesIn, namesInCopy, valuesIn, withChanges } from './stored-settings.ts';

const accounts = ['a@mail.ru', 'b@mail.ru'].map((email, index) =>
  validateAccount({ id: `x${index}`, provider: 'mailru', email, password: 'x' }),
);
test('everything that is read can be stored elsewhere and read again', () => {
  fc.assert(
    fc.property(randomSettings(accounts.map(({ id }) => id)), (settings) => {
      const profile = { accounts, ...settings } as never;
      const values = valuesIn(settingsOf(profile), namesIn(profile));
      const copy = withChanges({}, [...values], namesInCopy(accounts));
      expect(valuesIn(JSON.parse(JSON.stringify(copy)), namesInCopy(accounts))).toEqual(values);
      expect(withChanges(copy, [...values], namesInCopy(accounts))).toEqual(copy);
      const none = withChanges(
        copy,
        [...values.keys()].filter((at) => !at.endsWith('\n')).map((at) => [at, undefined] as const),
        namesInCopy(accounts),
      );
      expect(
        [...valuesIn(none, namesInCopy(accounts)).keys()].filter(
          (at) => !at.endsWith('\n') && !at.includes('accountGroups') && !at.includes('templates'),
        ),
      ).toEqual([]);
    }),
    { numRuns: 500 },
  );
});
