import { createReadStream } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Plugin } from 'vite';

const RENDERER = join(import.meta.dirname, '../../node_modules/pdfjs-dist');
/** Fonts and character maps that PDF files may use without containing them. */
const DIRECTORIES = { cmaps: /\.bcmap$/, standard_fonts: /\.(?:pfb|ttf)$/ };

/** Puts them into the folder `pdf/` of the page. */
export const pdfResources: Plugin = {
  name: 'pdf-resources',
  async generateBundle() {
    await Promise.all(
      Object.entries(DIRECTORIES).map(async ([directory, wanted]) => {
        const names = await readdir(join(RENDERER, directory));
        const files = names.filter((name) => wanted.test(name));
        const sources = await Promise.all(files.map((name) => readFile(join(RENDERER, directory, name))));
        for (const [index, source] of sources.entries()) {
          this.emitFile({ type: 'asset', fileName: `pdf/${directory}/${files[index]}`, source });
        }
      }),
    );
  },
  configureServer(server) {
    for (const directory of Object.keys(DIRECTORIES)) {
      server.middlewares.use(`/pdf/${directory}/`, ({ url = '' }, response) => {
        const file = createReadStream(join(RENDERER, directory, decodeURIComponent(url.replaceAll('/', ''))));
        file.on('error', () => response.writeHead(404).end());
        file.pipe(response);
      });
    }
  },
};
