import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { build, type Plugin } from 'vite';

const SOURCES = join(import.meta.dirname, '../page/reading/frame');
const FILE = 'letter.html';

/** The document that draws letters. It consists of one file and may run nothing but the script in it. */
export const letterPage: Plugin = {
  name: 'letter-page',
  async generateBundle() {
    this.emitFile({ type: 'asset', fileName: FILE, source: await buildLetterPage() });
  },
  configureServer({ middlewares, watcher }) {
    let page: Promise<string> | undefined;
    watcher.on('change', () => {
      page = undefined;
    });
    middlewares.use(`/${FILE}`, async (_, response, next) => {
      try {
        page ??= buildLetterPage();
        response.setHeader('Content-Type', 'text/html; charset=utf-8').end(await page);
      } catch (error) {
        page = undefined;
        next(error);
      }
    });
  },
};

async function buildLetterPage(): Promise<string> {
  const [style, script] = await Promise.all([readFile(join(SOURCES, 'letter-page.css'), 'utf8'), bundle()]);
  const hash = createHash('sha256').update(script).digest('base64');
  const policy = `default-src 'none'; script-src 'sha256-${hash}'; style-src 'unsafe-inline'; img-src data:; base-uri 'none'; form-action 'none'`;
  return `<!doctype html>
<html lang="ru"><head><meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${policy}">
<style>${style}</style></head><body><script>${script}</script></body></html>`;
}

async function bundle(): Promise<string> {
  const result = await build({
    configFile: false,
    logLevel: 'warn',
    build: {
      write: false,
      target: 'chrome130',
      lib: { entry: join(SOURCES, 'letter-page.ts'), formats: ['iife'], name: 'letter' },
    },
  });
  const [output] = [result].flat();
  const [chunk] = output && 'output' in output ? output.output : [];
  if (chunk?.type !== 'chunk') throw new Error('The script that draws letters was not built');
  return chunk.code.trim();
}
