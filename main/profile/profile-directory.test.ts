import { expect, test } from 'vitest';
import { stagingProfile } from '../sync/staging-origin.ts';
import { locateProfile } from './profile-directory.ts';

const normal = { appName: 'Velmora Mail', isIsolated: false, directory: '/data/Velmora Mail' };

test.each([
  { chosen: undefined, expected: normal },
  { chosen: 'relative/path', expected: normal },
  { chosen: '/tmp/other', expected: { ...normal, isIsolated: true, directory: '/tmp/other' } },
  {
    chosen: '/tmp/other',
    staging: stagingProfile('https://test.example'),
    expected: {
      appName: 'Velmora Mail Staging',
      isIsolated: true,
      directory: expect.stringMatching(/^\/data\/Velmora Mail Staging\/[0-9a-f]{24}$/),
    },
  },
])('the profile chosen by $chosen and $staging', ({ chosen, staging, expected }) => {
  expect(locateProfile({ dataRoot: '/data', chosen, staging })).toEqual(expected);
});
