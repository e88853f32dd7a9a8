// `npm start`: installs missing packages, builds outdated files and opens the application.
import { spawn } from 'node:child_process';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { setUp } from './setup.mjs';

const root = join(dirname(fileURLToPath(import.meta.url)), '..');
setUp();
const { buildStale } = await import('./build.mjs');
const built = await buildStale();
if (built.length) console.log(`Built: ${built.join(', ')}`);

const host = spawn(process.execPath, [join(root, 'dist', 'main.js'), ...process.argv.slice(2)], {
  stdio: 'inherit',
  // A drive that never answers blocks a thread for good, and Node has only four by default.
  env: { UV_THREADPOOL_SIZE: '16', ...process.env },
});
// A terminal itself signals both processes when the user presses Ctrl+C or closes it. Other signals are passed on.
for (const signal of ['SIGINT', 'SIGHUP']) process.on(signal, () => {});
process.on('SIGTERM', () => host.kill('SIGTERM'));
host.on('exit', (code) => process.exit(code ?? 1));
