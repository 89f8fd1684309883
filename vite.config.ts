import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

// The window has no network: everything the page needs is built into dist/page and served from there.
export default defineConfig({
  root: 'page',
  base: './',
  plugins: [react()],
  build: {
    outDir: '../dist/page',
    emptyOutDir: true,
    target: 'chrome130',
    modulePreload: { polyfill: false },
  },
  server: { host: '127.0.0.1', port: 5173, strictPort: true },
});
