import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { build, type Plugin } from 'vite';

const PAGE = join(import.meta.dirname, '../../page');
type FramePage = { script: string; style?: string; policy: string };

/** Documents that draw untrusted content in processes of their own. Each may run only its own script. */
const FRAME_PAGES: Record<string, FramePage> = {
  'letter.html': {
    script: 'reading/frame/letter-page.ts',
    style: 'reading/frame/letter-page.css',
    policy: "style-src 'unsafe-inline'; img-src data:",
  },
  'pdf.html': { script: 'attachments/frame/pdf-page.ts', policy: "style-src 'none'" },
  'picture.html': {
    script: 'attachments/frame/picture-page.ts',
    style: 'attachments/frame/picture-page.css',
    policy: "style-src 'unsafe-inline'; img-src blob:",
  },
};

export const framePages: Plugin = {
  name: 'frame-pages',
  async generateBundle() {
    const built = Object.entries(FRAME_PAGES).map(async ([fileName, page]) => {
      this.emitFile({ type: 'asset', fileName, source: await buildFramePage(page) });
    });
    await Promise.all(built);
  },
  configureServer({ middlewares, watcher }) {
    const built = new Map<string, Promise<string>>();
    watcher.on('change', () => built.clear());
    for (const [file, page] of Object.entries(FRAME_PAGES)) {
      middlewares.use(`/${file}`, async (_, response, next) => {
        try {
          const source = built.get(file) ?? buildFramePage(page);
          built.set(file, source);
          response.setHeader('Content-Type', 'text/html; charset=utf-8').end(await source);
        } catch (error) {
          built.delete(file);
          next(error);
        }
      });
    }
  },
};

async function buildFramePage({ script, style, policy }: FramePage): Promise<string> {
  const [css, code] = await Promise.all([style ? readFile(join(PAGE, style), 'utf8') : '', bundle(script)]);
  const hash = createHash('sha256').update(code).digest('base64');
  const rules = `default-src 'none'; script-src 'sha256-${hash}'; ${policy}; base-uri 'none'; form-action 'none'`;
  return `<!doctype html>
<html lang="ru"><head><meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${rules}">
${css && `<style>${css}</style>`}</head><body><script>${code}</script></body></html>`;
}

/** Includes the decoders for scanned pages. The PDF renderer would load them, but a frame can't load anything. */
const builtInDecoders: Plugin = {
  name: 'built-in-decoders',
  transform(code, id) {
    if (!id.endsWith('/pdf.worker.mjs')) return undefined;
    const loading = /await import\([^`]*`\$\{WasmImage\.#wasmUrl\}\$\{this\._noWasmFilename\}`\)/;
    if (!loading.test(code)) this.error('The PDF renderer loads its decoders in another way');
    return `import readFax from '../wasm/jbig2_nowasm_fallback.js';
      import readPicture from '../wasm/openjpeg_nowasm_fallback.js';
      ${code.replace(loading, "{ default: this._noWasmFilename.startsWith('jbig2') ? readFax : readPicture }")}`;
  },
};

async function bundle(script: string): Promise<string> {
  const result = await build({
    configFile: false,
    logLevel: 'warn',
    plugins: [builtInDecoders],
    // Only code for Node uses `import.meta`.
    define: { 'import.meta': '{}' },
    build: {
      write: false,
      target: 'chrome130',
      lib: { entry: join(PAGE, script), formats: ['iife'], name: 'frame' },
    },
  });
  const [output] = [result].flat();
  const [chunk] = output && 'output' in output ? output.output : [];
  if (chunk?.type !== 'chunk') throw new Error(`The script ${script} was not built`);
  // An HTML parser would replace this character.
  return chunk.code.trim().replaceAll('\0', '\\x00');
}
