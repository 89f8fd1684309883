/*
 * Checks which name and folder `locateProfile` gives for each kind of choice, and that a staging
 * profile wins over a chosen path.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { stagingProfile } from '../sync/service/staging-origin.ts';
import { locateProfile } from './profile-directory.ts';

/**
 * The paths follow the platform that runs the test, because `node:path` applies that platform's
 * rules.
 */
const isWindows = process.platform === 'win32';
const dataRoot = isWindows ? 'C:\\data' : '/data';
const other = isWindows ? 'D:\\other' : '/tmp/other';
/**
 * Also expected for a choice that is not a whole path: it is ignored without an error, and the
 * profile isn't marked as isolated.
 */
const normal = { appName: 'Velmora Mail', isIsolated: false, directory: join(dataRoot, 'Velmora Mail') };

test.each([
  { chosen: undefined, expected: normal },
  { chosen: 'relative/path', expected: normal },
  { chosen: other, expected: { ...normal, isIsolated: true, directory: other } },
  ...(isWindows ? [{ chosen: '\\on-some-drive', expected: normal }] : []),
  {
    chosen: other,
    staging: stagingProfile('https://test.example'),
    expected: {
      appName: 'Velmora Mail Staging',
      isIsolated: true,
      directory: expect.stringMatching(/^.+[/\\]Velmora Mail Staging[/\\][0-9a-f]{24}$/),
    },
  },
])('the profile chosen by $chosen and $staging', ({ chosen, staging, expected }) => {
  expect(locateProfile({ dataRoot, chosen, staging })).toEqual(expected);
});
