import { extname } from 'node:path';
import type { Plugin } from 'vite';
import { PAGE_FILE_TYPES } from '../../main/window/page-files.ts';

/** Lets the build fail if it contains a file that the shell would not serve to the window. */
export const pageFileCheck: Plugin = {
  name: 'page-file-check',
  apply: 'build',
  enforce: 'post',
  generateBundle(_, bundle) {
    const unknown = Object.keys(bundle).filter((file) => !(extname(file) in PAGE_FILE_TYPES));
    if (unknown.length > 0) this.error(`The window is not served files like these: ${unknown.join(', ')}`);
  },
};
