import { expect, test } from 'vitest';
import { locateProfile } from './profile-directory.ts';

const normal = { appName: 'Velmora Mail', isIsolated: false, directory: '/data/Velmora Mail' };

test.each([
  { chosen: undefined, expected: normal },
  { chosen: 'relative/path', expected: normal },
  { chosen: '/tmp/other', expected: { ...normal, isIsolated: true, directory: '/tmp/other' } },
  {
    chosen: '/tmp/other',
    stagingOrigin: 'https://test.example',
    expected: {
      appName: 'Velmora Mail Staging',
      isIsolated: true,
      directory: expect.stringMatching(/^\/data\/Velmora Mail Staging\/[0-9a-f]{24}$/),
    },
  },
])('the profile chosen by $chosen and $stagingOrigin', ({ chosen, stagingOrigin, expected }) => {
  expect(locateProfile({ dataRoot: '/data', chosen, stagingOrigin })).toEqual(expected);
});
