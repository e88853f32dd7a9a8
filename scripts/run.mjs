// Runs a TypeScript program of the project: `node scripts/run.mjs sandbox/index.ts [arguments]`.
import { spawn } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { setUp } from './setup.mjs';

/**
 * Bundles the given entry into dist/tools and runs it in a child process whose exit code it takes
 * over. esbuild and build.mjs are imported only after `setUp`, which installs the packages they
 * need.
 */
const [, , entry, ...args] = process.argv;
const root = join(dirname(fileURLToPath(import.meta.url)), '..');
setUp(entry.startsWith('sandbox/') ? 'sandbox' : 'tests');
const { build } = await import('esbuild');
const { buildStale, nodeBuild } = await import('./build.mjs');
await buildStale();
/**
 * Named after the folder of the entry: sandbox/index.ts becomes dist/tools/sandbox.js, so entries
 * of one folder share a bundle.
 */
const outfile = join(root, 'dist', 'tools', `${basename(dirname(join(root, entry)))}.js`);
mkdirSync(dirname(outfile), { recursive: true });
await build({ ...nodeBuild, entryPoints: [entry], outfile, packages: 'external' });
const child = spawn(process.execPath, [outfile, ...args], { stdio: 'inherit', cwd: root });
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => child.kill(signal));
child.on('exit', (code, signal) => process.exit(code ?? (signal ? 1 : 0)));
