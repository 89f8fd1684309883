/*
 * Runs one profile in the former format through `readFormerPlaces` and compares the drafts,
 * recovery copies and left copies with the present format. The same data also sits in a parked
 * profile, so the recursion is checked too. A last run on the result shows that converting twice
 * changes nothing more.
 */
import { expect, test } from 'vitest';
import { testDraft } from '../../../tests/test-draft.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { readFormerPlaces } from './former-places.ts';
import { migratedId } from './shared-mailboxes.ts';

const cloudConnection = { id: 'c1', ownerId: 'user', status: 'connected', revision: 1 };
const moved = (id: string) => migratedId('user', 'c1', id);

test('a profile of an earlier version keeps all drafts and their places on the service', () => {
  // Each draft takes another path: `keepLocal` drops the place, `continues` gives its id and
  // revision, and `copies` alone gives a derived id with revision 0. `later` has revision 0 and no
  // writings, so it becomes a planned place. In `sending`, the time differs from `updatedAt`,
  // hence `handed over` instead of `asked`.
  const drafts = [
    { ...testDraft('local'), keepLocal: true, continues: { id: 'other', revision: 3 } },
    { ...testDraft('plain') },
    { ...testDraft('begun'), continues: { id: 'begun', revision: 4 }, connectionId: 'c1' },
    { ...testDraft('later'), there: { id: 'later', connectionId: 'c1', revision: 0, writings: [] } },
    { ...testDraft('half'), copies: ['w1', 'w2'], copiedAt: testDraft('half').updatedAt },
    {
      ...testDraft('sending'),
      copies: ['w3'],
      connectionId: 'gone',
      sendingSince: '2026-10-05T11:00:00.000Z',
    },
  ];
  const accounts = [{ id: 'anna', provider: 'custom', cloudConnection }];
  const leftCopies = [
    { id: 'half', accountId: 'anna', copies: ['w4'], sent: { to: ['boris@velmora.test'], letter: 'mark' } },
  ];
  const former = { accounts, drafts, draftRecovery: [drafts[2]], leftCopies };
  // The key without its `user:` prefix becomes the owner id of the parked profile.
  const savedSyncProfiles = { 'user:user': former };
  // The JSON round trip separates objects that are shared here. Otherwise removing `there` from
  // the recovery copy of `begun` would also remove it from the draft.
  const profile: ProfileDocument = JSON.parse(JSON.stringify({ ...former, savedSyncProfiles }));

  const opened = readFormerPlaces(profile);
  for (const document of [opened, opened.savedSyncProfiles?.['user:user']]) {
    expect(document?.drafts).toEqual([
      testDraft('local', { keepLocal: true }),
      testDraft('plain'),
      testDraft('begun', {
        there: { is: 'known', id: 'begun', connectionId: 'c1', revision: 4, writings: [] },
      }),
      testDraft('later', { there: { is: 'planned', id: 'later', connectionId: 'c1' } }),
      testDraft('half', {
        there: { is: 'known', id: moved('half'), connectionId: 'c1', revision: 0, writings: ['w1', 'w2'] },
      }),
      testDraft('sending', {
        sending: { is: 'handed over' },
        there: {
          is: 'known',
          id: migratedId('user', 'gone', 'sending'),
          connectionId: 'gone',
          revision: 0,
          writings: ['w3'],
        },
      }),
    ]);
    expect(document?.draftRecovery).toEqual([testDraft('begun')]);
    // `toMatchObject` ignores further members, such as the `id` that the left copy still has.
    expect(document?.leftCopies).toMatchObject([
      { accountId: 'anna', there: { id: moved('half'), connectionId: 'c1', revision: 0, writings: ['w4'] } },
    ]);
  }
  // The conversion changes its argument, so without a clone the result would be compared with
  // itself.
  const again = structuredClone(opened);
  expect(readFormerPlaces(again)).toEqual(opened);
});
