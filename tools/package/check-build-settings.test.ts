import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../tests/owned-process.ts';
import { missingFromBuild } from './check-build-settings.ts';

const google = (project: number) => ({
  clientId: `${project}-a.apps.googleusercontent.com`,
  clientSecret: 'secret',
});
const file = join(temporaryFolder('build-settings').path, 'build.json');
async function check(settings: unknown) {
  await writeFile(file, JSON.stringify(settings));
  return missingFromBuild(file);
}

test('the check of build settings lists missing features and reports errors', async () => {
  const whole = {
    syncService: 'https://sync.example.com',
    releaseNotes: 'https://example.com/releases/',
    signIn: { gmail: google(1), yandex: { clientId: 'abc' }, googleCalendar: google(2) },
    updates: { manifest: 'https://example.com/feed.json', certificates: ['ab'.repeat(32)] },
  };
  expect(await check(whole)).toEqual([]);
  expect(await missingFromBuild(`${file}.missing`)).toHaveLength(6);
  expect(await check({ ...whole, syncService: undefined })).toEqual([
    expect.stringMatching(/^syncService: /),
  ]);
  const { signIn } = whole;
  for (const [change, wrong] of [
    [{ syncService: 'http://sync.example.com' }, 'syncService'],
    [{ releaseNotes: 'https://example.com/releases' }, 'releaseNotes'],
    [{ signIn: { ...signIn, googleCalendar: google(1) } }, 'signIn.googleCalendar'],
    [{ updates: { ...whole.updates, certificates: [] } }, 'updates'],
    [{ syncServise: 'https://sync.example.com' }, 'syncServise'],
  ] as const) {
    await expect(check({ ...whole, ...change })).rejects.toThrow(new RegExp(`: ${wrong}$`));
  }
});
