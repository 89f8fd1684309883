import { build } from 'electron-builder';
import { BUILD_SETTINGS_FILE } from '../../main/kit/system/build-settings.ts';
import { buildProgram } from '../build-program.ts';
import { buildPageIfOlder } from '../page-build/build-page.ts';
import { missingFromBuild } from './check-build-settings.ts';
import { installers, portable } from './installers.ts';

/** Disk images can be made only on macOS, the programs for Windows anywhere. */
const builds =
  process.platform === 'darwin'
    ? [{ config: installers, mac: [] }]
    : [installers, portable].map((config) => ({ config, win: [] }));

const missing = await missingFromBuild(BUILD_SETTINGS_FILE);
if (missing.length > 0) {
  console.warn(`build-assets/build.json leaves out:\n${missing.join('\n').replace(/^/gm, '  ')}\n`);
}
await Promise.all([buildPageIfOlder(), buildProgram()]);
for (const options of builds) await build(options);
