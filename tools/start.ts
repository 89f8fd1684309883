import { flushCompileCache } from 'node:module';
import { join } from 'node:path';
import { describeToDesktop } from '../main/shell/linux/desktop-entry.ts';
import { compiledProgram } from './compiled-program.ts';
import { buildPageIfOlder, servePage } from './page-build/build-page.ts';
import { PROGRAM_ENVIRONMENT, PROGRAM_OPTIONS } from './program-process.ts';

const PROGRAM = join(import.meta.dirname, '../main/main.ts');
const { env, execPath, platform } = process;

// Before the page is built, because GNOME takes some seconds to notice it.
if (platform === 'linux') await describeToDesktop(env).catch(() => {});

/** With "dev", the page is updated at every change of its sources. */
const isFollowing = process.argv[2] === 'dev';
if (isFollowing) env.VELMORA_DEV_URL = await servePage();
else await buildPageIfOlder();

// NODE_OPTIONS could open an inspector, through which any program on this computer could read the passwords.
if (platform !== 'linux' && !isFollowing) delete env.NODE_OPTIONS;
if (platform !== 'linux') await import('./start-electron.ts');
else if (isFollowing) {
  // The options of any other start contain this.
  const { getCACertificates, setDefaultCACertificates } = await import('node:tls');
  setDefaultCACertificates([...getCACertificates('default'), ...getCACertificates('system')]);
  await import('../main/main.ts');
} else {
  const program = await compiledProgram(PROGRAM);
  flushCompileCache();
  // The program replaces this process, which is no longer needed.
  process.execve?.(execPath, [execPath, ...PROGRAM_OPTIONS, program], { ...env, ...PROGRAM_ENVIRONMENT });
}
