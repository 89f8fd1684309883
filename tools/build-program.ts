import { writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { build, type Plugin } from 'rolldown';
import { licenseTexts } from './licenses.ts';

const ROOT = join(import.meta.dirname, '..');
/** Runs in the window before the page's own scripts. */
export const PRELOAD = join(ROOT, 'main/desktop-preload.ts');
/** Threads and processes of the program's own. */
const OTHERS = /new URL\('\.\/([\w-]+-(?:thread|process))\.ts', import\.meta\.url\)/g;
/** Not part of any package, or with a native part that can't be compiled. */
const EXTERNAL = ['electron', '@napi-rs/keyring', 'x11'];
const OPTIONS = { platform: 'node', external: EXTERNAL, logLevel: 'warn' } as const;
/** Node keeps the text of a program in memory, at two bytes a letter as soon as one of them isn't ASCII. */
const SMALL = { minify: { compress: false, mangle: false, codegen: true }, charset: 'ascii' } as const;

/**
 * Compiles the main process for Windows and macOS into dist/main. The shell there runs scripts of the page's sandbox
 * only as CommonJS.
 */
export async function buildProgram(): Promise<void> {
  const directory = join(ROOT, 'dist/main');
  await compileProgram(join(ROOT, 'main/desktop.ts'), directory);
  await buildScript(PRELOAD, join(directory, 'preload.cjs'));
}

/** Compiles a program with its threads, its processes and every package that it uses. */
export async function compileProgram(input: string, directory: string): Promise<void> {
  const others: Record<string, string> = {};
  const modules = new Set<string>();
  await build({
    ...OPTIONS,
    input,
    plugins: [followLoads(others), noteModules(modules)],
    output: {
      ...SMALL,
      dir: directory,
      cleanDir: true,
      chunkFileNames: '[name].js',
      // What a program begins with is one file, not eight, which would take 5 ms more. The script itself stays out of
      // it: it runs until the program ends, and whoever imports its file would wait for that.
      codeSplitting: { groups: [{ name: 'start', tags: ['$initial'], test: (module) => module !== input }] },
    },
  });
  for (const [name, script] of Object.entries(others)) {
    await buildScript(script, join(directory, `${name}.cjs`), modules);
  }
  await writeFile(join(directory, 'licenses.txt'), licenseTexts(modules));
}

/** Compiles into one file: a script of the sandbox can load no other. */
export async function buildScript(input: string, file: string, modules = new Set<string>()): Promise<void> {
  const output = { ...SMALL, file, format: 'cjs', codeSplitting: false } as const;
  await build({ ...OPTIONS, input, plugins: [followLoads({}), noteModules(modules)], output });
}

/** What our sources load in a way that the bundler doesn't follow by itself. */
function followLoads(others: Record<string, string>): Plugin {
  return {
    name: 'follow-loads',
    transform: {
      filter: { code: /import\.meta\.url/ },
      handler: (code, file) =>
        code
          .replaceAll("createRequire(import.meta.url)('", "require('")
          .replace(OTHERS, (_, name: string) => {
            others[name] = join(dirname(file), `${name}.ts`);
            return `new URL('./${name}.cjs', import.meta.url)`;
          }),
    },
  };
}

function noteModules(modules: Set<string>): Plugin {
  return {
    name: 'note-modules',
    generateBundle() {
      for (const path of this.getModuleIds()) modules.add(path);
    },
  };
}
