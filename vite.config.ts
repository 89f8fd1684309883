import { join } from 'node:path';
import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';
import { CONTENT_POLICY } from './tools/page-build/content-policy.ts';
import { framePages } from './tools/page-build/frame-pages.ts';
import { pageFileCheck } from './tools/page-build/page-file-check.ts';
import { pdfResources } from './tools/page-build/pdf-resources.ts';

const PAGE = join(import.meta.dirname, 'page');

/** Only in the built page: the development server puts scripts of its own into it. */
const contentPolicy: Plugin = {
  name: 'content-policy',
  apply: 'build',
  transformIndexHtml: {
    // Last, and so above every script.
    order: 'post',
    handler: () => [
      { tag: 'meta', attrs: { 'http-equiv': 'Content-Security-Policy', content: CONTENT_POLICY } },
    ],
  },
};

/** The letters of the interface arrive together with the program instead of after its first picture. */
const typefacePreload: Plugin = {
  name: 'typeface-preload',
  apply: 'build',
  transformIndexHtml: {
    order: 'post',
    handler: (_, { bundle = {} }) =>
      Object.keys(bundle)
        .filter((file) => /inter-(cyrillic|latin)-wght.*\.woff2$/.test(file))
        .map((file) => ({
          tag: 'link',
          attrs: { rel: 'preload', as: 'font', type: 'font/woff2', crossorigin: true, href: `./${file}` },
          injectTo: 'head',
        })),
  },
};

/** A small file that runs while the program is still being read. */
const firstNeeds: Plugin = {
  name: 'first-needs',
  apply: 'build',
  transformIndexHtml: {
    order: 'post',
    handler: (_, { bundle = {} }) =>
      Object.keys(bundle)
        .filter((file) => file.includes('first-needs'))
        .map((file) => ({ tag: 'script', attrs: { type: 'module', crossorigin: true, src: `./${file}` } })),
  },
};

// The window has no network: everything the page needs is built into dist/page and served from there.
export default defineConfig({
  root: 'page',
  base: './',
  plugins: [react(), firstNeeds, contentPolicy, typefacePreload, framePages, pdfResources, pageFileCheck],
  build: {
    outDir: '../dist/page',
    emptyOutDir: true,
    target: 'chrome130',
    modulePreload: { polyfill: false },
    reportCompressedSize: false,
    // The page is read from the disk, so one large file loads as fast as many.
    chunkSizeWarningLimit: 3000,
    rolldownOptions: {
      input: { index: join(PAGE, 'index.html'), 'first-needs': join(PAGE, 'kit/process/first-needs.ts') },
      checks: { pluginTimings: false },
    },
  },
  worker: { format: 'es' },
  server: { host: '127.0.0.1', port: 5173, strictPort: true },
});
