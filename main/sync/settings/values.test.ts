import fc from 'fast-check';
import { expect, test } from 'vitest';
import { randomSettings } from '../../../tests/random-settings.ts';
import { validateAccount } from '../../accounts/mail-account.ts';
import { NOTHING } from './agreement.ts';
import { meet } from './meeting.ts';
import { settingsOf } from './stored-settings.ts';
import { ALL_SETTINGS } from './synced-settings.ts';
import { type Change, entryAround, isOrder, readValues, UNREAD, withValues } from './values.ts';

const accounts = ['a@mail.ru', 'b@mail.ru'].map((email, index) =>
  validateAccount({ id: `x${index}`, provider: 'mailru', email, password: 'x' }),
);
/** Nothing, something of another version, and a mailbox that isn't here. */
const ODD = [null, { id: 'odd', accountId: 'gone', kind: 'newer' }, 'gone'];

const withoutOrders = (values: Iterable<Change>) =>
  [...values].filter(([address]) => !isOrder(address)).sort(([one], [other]) => (one < other ? -1 : 1));

test.each(ALL_SETTINGS.map(({ name, form }) => [name, form] as const))(
  '%s: what is read can be written there again, and elsewhere, and removed',
  (name, form) => {
    fc.assert(
      fc.property(randomSettings(accounts.map(({ id }) => id)), fc.boolean(), (settings, hasOdd) => {
        const profile = { accounts, ...settings } as never;
        const read = settingsOf(profile)[name] ?? form.empty;
        const stored = hasOdd && Array.isArray(read) ? [...ODD, ...read, ...read.slice(0, 1)] : read;
        const values = readValues(form, stored);
        const known = [...values].filter(([, value]) => value !== UNREAD);
        const again = withValues(form, stored, known);
        // A list that is changed keeps only the first of two entries with one key.
        expect(again).toEqual(hasOdd && Array.isArray(read) && known.length > 0 ? [...ODD, ...read] : stored);

        const copy = withValues(form, undefined, known) ?? form.empty;
        const copied = readValues(form, JSON.parse(JSON.stringify(copy)));
        expect(withoutOrders(copied)).toEqual(withoutOrders(known));

        const removals = new Map(
          withoutOrders(known).map(([address]) => [entryAround(form, address)?.entry ?? address, undefined]),
        );
        const left = readValues(form, withValues(form, stored, [...removals]));
        expect(withoutOrders(left).filter(([, value]) => value !== UNREAD)).toEqual([]);
      }),
      { numRuns: 200 },
    );
  },
);

test('if two lists are too long together, the chosen one replaces the other, and other versions keep their entries', () => {
  const group = (number: number, more = {}) => ({
    id: `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`,
    name: `Группа ${number}`,
    parentId: null,
    accountIds: [],
    ...more,
  });
  const groups = (from: number) => Array.from({ length: 60 }, (_, index) => group(from + index));
  const newer = { id: 'newer', kind: 'newer' };
  const here = { accountGroups: [newer, group(1, { emoji: '📁' }), ...groups(100)] };
  const there = { accountGroups: [group(1), ...groups(200)] };
  const meeting = meet(here, there, NOTHING, () => true);
  expect(meeting.compare(NOTHING, {}).open).toEqual(['accountGroups']);
  const { pull, push } = meeting.compare(NOTHING, { chosen: 'theirs' });
  expect(push).toEqual([]);
  const { accountGroups } = meeting.after(here, pull) as typeof here;
  expect(accountGroups).toEqual([newer, ...there.accountGroups]);
});
