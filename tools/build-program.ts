import { dirname, join } from 'node:path';
import { build, type Plugin } from 'rolldown';

const ROOT = join(import.meta.dirname, '..');
/** Runs in the window before the page's own scripts. */
export const PRELOAD = join(ROOT, 'main/desktop-preload.ts');
const DIRECTORY = join(ROOT, 'dist/main');
const THREAD = /new URL\('\.\/([\w-]+-thread)\.ts', import\.meta\.url\)/g;
const OPTIONS = { platform: 'node', external: 'electron', logLevel: 'warn' } as const;

/**
 * Compiles the main process for Windows and macOS, with every package that it uses, into dist/main. The shell there
 * runs scripts of the page's sandbox only as CommonJS, as it does a thread whose script is handed over as text.
 */
export async function buildProgram(): Promise<void> {
  const threads: Record<string, string> = {};
  await build({
    ...OPTIONS,
    input: join(ROOT, 'main/desktop.ts'),
    plugins: [followLoads(threads)],
    output: { dir: DIRECTORY, cleanDir: true, chunkFileNames: '[name].js' },
  });
  const scripts = { ...threads, preload: PRELOAD };
  for (const [name, input] of Object.entries(scripts)) {
    await buildScript(input, join(DIRECTORY, `${name}.cjs`));
  }
}

/** Compiles into one file: a script of the sandbox can load no other. */
export async function buildScript(input: string, file: string): Promise<void> {
  const output = { file, format: 'cjs', codeSplitting: false } as const;
  await build({ ...OPTIONS, input, plugins: [followLoads({})], output });
}

/** What our sources load in a way that the bundler doesn't follow by itself. */
function followLoads(threads: Record<string, string>): Plugin {
  return {
    name: 'follow-loads',
    transform: {
      filter: { code: /import\.meta\.url/ },
      handler: (code, file) =>
        code
          .replaceAll("createRequire(import.meta.url)('", "require('")
          .replace(THREAD, (_, name: string) => {
            threads[name] = join(dirname(file), `${name}.ts`);
            return `new URL('./${name}.cjs', import.meta.url)`;
          }),
    },
  };
}
