import { build } from 'electron-builder';
import { buildPageIfOlder } from './build-page.ts';
import { buildProgram } from './build-program.ts';
import { installers } from './installers.ts';

/** A disk image can be made on macOS only, the installer for Windows anywhere. */
const platform = process.platform === 'darwin' ? { mac: [] } : { win: [] };

await Promise.all([buildPageIfOlder(), buildProgram()]);
await build({ config: installers, ...platform });
