import tailwind from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

/** The window's page; `root` is src/renderer. */
export default defineConfig(({ mode }) => ({
  plugins: [react(), tailwind()],
  base: '/',
  build: {
    outDir: '../../dist/renderer',
    emptyOutDir: false,
    target: 'chrome120',
    minify: 'oxc',
    sourcemap: mode !== 'production',
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 2000,
  },
}));
