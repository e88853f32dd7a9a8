// Builds outdated targets: `node scripts/build.mjs [--packaged]`. Each target stores a digest of all its
// inputs, so that a build without changes does nothing.
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = join(dirname(fileURLToPath(import.meta.url)), '..');

/** The inputs of each target, without tests. */
const TARGETS = {
  host: ['src/main', 'src/node', 'src/shared'],
  service: ['mc_server', 'src/node', 'src/shared'],
  bridge: ['src/bridge', 'src/shared'],
  window: ['src/renderer', 'src/shared', 'resources', 'vite.config.ts'],
};
const COMMON = ['package.json', 'package-lock.json', 'scripts/build.mjs'];

/**
 * Yields the full paths of the files at any depth below a folder, and nothing if the folder does
 * not exist. Tests are skipped, so changing one does not make a target outdated.
 */
function* filesOf(path) {
  const full = join(root, path);
  if (!existsSync(full)) return;
  const entries = readdirSync(full, { withFileTypes: true, recursive: true });
  for (const entry of entries) {
    if (entry.isFile() && !/\.test\.tsx?$/.test(entry.name))
      yield join(entry.parentPath ?? entry.path, entry.name);
  }
}

function digestOf(inputs, packaged) {
  // The flag is part of the digest, so switching between packaged and development builds in the
  // same `dist` rebuilds even with unchanged sources.
  const hash = createHash('sha256').update(String(packaged));
  for (const input of [...COMMON, ...inputs]) {
    // An ending in lower-case letters marks a single file, as in `vite.config.ts`; anything else,
    // such as `src/main`, is walked as a folder. An input folder must therefore not be named like
    // a file.
    const isFile = /\.[a-z]+$/.test(input);
    // The order in which a folder is listed may vary, so sorting keeps the digest stable.
    for (const file of isFile ? [join(root, input)] : [...filesOf(input)].sort()) {
      // The path is hashed along with the content, so renaming a file counts as a change. The zero
      // bytes mark where each part ends. Paths are relative, so moving the whole project changes
      // nothing.
      if (existsSync(file))
        hash.update(relative(root, file)).update('\0').update(readFileSync(file)).update('\0');
    }
  }
  return hash.digest('hex');
}

/** Some bundled libraries are CommonJS and need these variables in the module's scope. */
const COMMONJS_HEAD = `import { createRequire as commonJsRequire } from 'node:module';
import { fileURLToPath as commonJsPath } from 'node:url';
const require = commonJsRequire(import.meta.url), __filename = commonJsPath(import.meta.url), __dirname = commonJsPath(new URL('.', import.meta.url));`;

/**
 * Shared by the host and service builds. Packages under `external` are not bundled but imported at
 * run time, so they must be installed where the output runs.
 */
export const nodeBuild = {
  bundle: true,
  platform: 'node',
  target: 'node20',
  format: 'esm',
  absWorkingDir: root,
  banner: { js: COMMONJS_HEAD },
  external: ['@napi-rs/keyring', 'node-datachannel', 'usocket', 'bufferutil', 'utf-8-validate'],
  logLevel: 'warning',
  sourcemap: 'linked',
};

/**
 * Chunks have their content's hash in the name, and a running application may still load older ones. Chunks
 * of earlier builds are therefore deleted only after an hour.
 */
function removeOld(folder) {
  if (!existsSync(folder)) return;
  for (const name of readdirSync(folder)) {
    const file = join(folder, name);
    const { mtimeMs } = statSync(file, { throwIfNoEntry: false }) ?? {}; // another build may have deleted the file
    // For a file that has vanished, `mtimeMs` is undefined, the difference is NaN and the
    // comparison false, so it is skipped. `force` covers a file that vanishes just after this
    // check.
    if (Date.now() - mtimeMs > 60 * 60 * 1000) rmSync(file, { force: true });
  }
}

/**
 * The keys must match those of `TARGETS`, because `buildStale` looks builders up by target name.
 * Each loads its bundler only when called, so a run with nothing to build loads none.
 */
const BUILDERS = {
  async host(packaged, dist) {
    const { build } = await import('esbuild');
    // Comes before the build, which writes again any deleted chunk that the bundle still contains.
    removeOld(join(dist, 'chunks'));
    await build({
      ...nodeBuild,
      entryPoints: {
        main: 'src/main/index.ts',
        'windows-helper': 'src/main/shell/windows-helper/index.ts',
      },
      outdir: dist,
      splitting: true,
      chunkNames: 'chunks/[name]-[hash]',
      minify: packaged,
      sourcemap: packaged ? false : 'linked',
      define: { PACKAGED: String(packaged) },
    });
  },
  async service(packaged, dist) {
    const { build } = await import('esbuild');
    // Kept apart from the host's `chunks`, as both targets write into the same `dist`, possibly at
    // the same time.
    removeOld(join(dist, 'service-chunks'));
    await build({
      ...nodeBuild,
      entryPoints: { mc_server: 'mc_server/src/index.ts' },
      outdir: dist,
      splitting: true,
      chunkNames: 'service-chunks/[name]-[hash]',
      minify: packaged,
      sourcemap: packaged ? false : 'linked',
      define: { PACKAGED: String(packaged) },
    });
  },
  // Becomes one self-contained browser script, so it takes none of the Node settings in
  // `nodeBuild`.
  async bridge(packaged, dist) {
    const { build } = await import('esbuild');
    await build({
      bundle: true,
      absWorkingDir: root,
      entryPoints: ['src/bridge/index.ts'],
      outfile: join(dist, 'bridge.js'),
      format: 'iife',
      target: 'chrome120',
      minify: packaged,
      logLevel: 'warning',
    });
  },
  async window(packaged, dist) {
    const { build } = await import('vite');
    removeOld(join(dist, 'renderer', 'assets'));
    await build({
      root: join(root, 'src/renderer'),
      configFile: join(root, 'vite.config.ts'),
      mode: packaged ? 'production' : 'development',
      logLevel: 'warn',
      build: { outDir: join(dist, 'renderer') },
    });
  },
};

/** Builds all outdated targets into `dist` in parallel. Resolves with their names. */
export async function buildStale({
  packaged = false,
  only = Object.keys(TARGETS),
  dist = join(root, 'dist'),
} = {}) {
  const stale = only.filter((target) => {
    const stamp = join(dist, `.${target}`);
    return !existsSync(stamp) || readFileSync(stamp, 'utf8') !== digestOf(TARGETS[target], packaged);
  });
  await Promise.all(
    stale.map(async (target) => {
      // Taken before building: if an input changes meanwhile, the stored digest no longer matches
      // and the next run builds again.
      const digest = digestOf(TARGETS[target], packaged);
      await BUILDERS[target](packaged, dist);
      mkdirSync(dist, { recursive: true });
      // Reached only when the builder succeeds. After a failure the old stamp, or none, remains,
      // so the target still counts as outdated.
      writeFileSync(join(dist, `.${target}`), digest);
    }),
  );
  return stale;
}

// True only when run as a script; importing `buildStale` from another script builds nothing by
// itself.
if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const built = await buildStale({ packaged: process.argv.includes('--packaged') });
  console.log(built.length ? `Built: ${built.join(', ')}` : 'Everything is up to date.');
}
