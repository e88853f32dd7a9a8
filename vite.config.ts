import tailwind from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin, type Rolldown } from 'vite';

const isEntry = (part?: Rolldown.OutputAsset | Rolldown.OutputChunk): boolean =>
  part?.type === 'chunk' && part.isEntry;

/** The page's texts, with what they need, are fetched beside its code, and not only once that asks for them. */
const textsBesideCode: Plugin = {
  name: 'texts-beside-code',
  transformIndexHtml: {
    order: 'post',
    handler: (_html, { bundle = {} }) =>
      Object.values(bundle)
        .flatMap((part) =>
          part.type === 'chunk' && part.facadeModuleId?.endsWith('/locales/en/index.ts')
            ? [part.fileName, ...part.imports.filter((name) => !isEntry(bundle[name]))]
            : [],
        )
        .map((fileName) => ({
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
    rolldownOptions: {
      output: {
        codeSplitting: {
          // The first screen in several files, which the browser compiles at the same time.
          groups: [
            {
              name: 'react',
              tags: ['$initial'],
              test: /node_modules\/(react|react-dom|scheduler)\//,
              priority: 2,
            },
            { name: 'libraries', tags: ['$initial'], test: /node_modules/, priority: 1 },
            { name: 'application', tags: ['$initial'] },
          ],
        },
      },
    },
  },
}));
