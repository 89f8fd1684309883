import { readFile } from 'node:fs/promises';
import { extname, resolve, sep } from 'node:path';
import { PAGE_HOST, type PageFile, type PageRequest } from '../shell/desktop-shell.ts';

/** The content types of all files that a build of the page can contain. */
export const PAGE_FILE_TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  // Fonts and character maps of the PDF renderer.
  '.ttf': 'font/ttf',
  '.pfb': 'application/octet-stream',
  '.bcmap': 'application/octet-stream',
};

/** Serves the files of the built page, and nothing outside its directory. */
export function createPageFiles(directory: string) {
  const root = resolve(directory);
  return async function serveAppFile({ method, host, path }: PageRequest): Promise<PageFile> {
    if (host !== PAGE_HOST || method !== 'GET') return refusal(403, 'Forbidden');
    try {
      const file = resolve(root, `.${decodeURIComponent(path === '/' ? '/index.html' : path)}`);
      if (!file.startsWith(root + sep)) return refusal(403, 'Forbidden');
      const type = PAGE_FILE_TYPES[extname(file)];
      if (type === undefined) return refusal(404, 'Not found');
      const body = await readFile(file);
      return { status: 200, headers: { 'Content-Type': type, 'X-Content-Type-Options': 'nosniff' }, body };
    } catch {
      return refusal(404, 'Not found');
    }
  };
}

function refusal(status: number, text: string): PageFile {
  return { status, headers: { 'Content-Type': 'text/plain' }, body: Buffer.from(text) };
}
