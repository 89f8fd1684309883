import { writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { build, type Plugin } from 'rolldown';
import { licenseTexts } from './licenses.ts';

const ROOT = join(import.meta.dirname, '..');
/** Runs in the window before the page's own scripts. */
export const PRELOAD = join(ROOT, 'main/desktop-preload.ts');
/** Finds the program's own threads and processes. */
const OTHERS = /new URL\('\.\/([\w-]+-(?:thread|process))\.ts', import\.meta\.url\)/g;
/** Not bundled: Electron provides itself, and the library for the desktop's bus needs XML only for what isn't used here. */
const EXTERNAL = ['electron', 'xml2js'];
const OPTIONS = { platform: 'node', external: EXTERNAL, logLevel: 'warn' } as const;
/** Node keeps a program's source in memory, with two bytes per character if any character is not ASCII. */
const SMALL = { minify: { compress: false, mangle: false, codegen: true }, charset: 'ascii' } as const;

/** Compiles the main process for Windows and macOS. Electron runs scripts of a sandboxed page only as CommonJS. */
export async function buildProgram(): Promise<void> {
  const directory = join(ROOT, 'dist/main');
  await compileProgram(join(ROOT, 'main/desktop.ts'), directory);
  await buildScript(PRELOAD, join(directory, 'preload.cjs'));
}

/** Compiles a program with its threads, its processes and all packages that it uses. */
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
      // Everything needed at the start is in one file instead of eight, which saves 5 ms. The script itself stays
      // separate: it runs until the program ends, and modules that import its file would wait for that.
      codeSplitting: { groups: [{ name: 'start', tags: ['$initial'], test: (module) => module !== input }] },
    },
  });
  for (const [name, script] of Object.entries(others)) {
    await buildScript(script, join(directory, `${name}.cjs`), modules);
  }
  await writeFile(join(directory, 'licenses.txt'), licenseTexts(modules));
}

/** Compiles into a single file, because a sandboxed script can't load others. */
export async function buildScript(input: string, file: string, modules = new Set<string>()): Promise<void> {
  const output = { ...SMALL, file, format: 'cjs', codeSplitting: false } as const;
  await build({ ...OPTIONS, input, plugins: [followLoads({}), noteModules(modules)], output });
}

/** Makes the bundler follow the ways of loading files that it doesn't know. */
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
