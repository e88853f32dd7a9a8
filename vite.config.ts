import tailwind from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';

/** The page's texts are fetched beside its code, and not only once that asks for them. */
const textsBesideCode: Plugin = {
  name: 'texts-beside-code',
  transformIndexHtml: {
    order: 'post',
    handler: (_html, { bundle = {} }) =>
      Object.values(bundle)
        .filter((part) => part.type === 'chunk' && part.facadeModuleId?.endsWith('/locales/en/index.ts'))
        .map(({ fileName }) => ({
          tag: 'link',
          attrs: { rel: 'modulepreload', crossorigin: true, href: `/${fileName}` },
          injectTo: 'head' as const,
        })),
  },
};

/** The window's page; `root` is src/renderer. */
export default defineConfig(({ mode }) => ({
  plugins: [react(), tailwind(), textsBesideCode],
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
