// `npm test`: types, lint, then every test against a fresh build. `npm test -- NAME` runs the tests whose
// file names contain NAME, without the checks before them; `npm test -- rules` those of pure rules, in seconds.
import { spawn } from 'node:child_process';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { setUp } from './setup.mjs';

const root = join(dirname(fileURLToPath(import.meta.url)), '..');
const only = process.argv.slice(2);
const isRulesOnly = only.length === 1 && only[0] === 'rules';
setUp(isRulesOnly ? 'rules' : 'tests');
const { buildStale } = await import('./build.mjs');

function run(name, program, args) {
  return new Promise((resolve) => {
    let output = '';
    const child = spawn(process.execPath, [join(root, program), ...args], {
      cwd: root,
      env: process.env,
    });
    const take = (chunk) => {
      output += chunk;
    };
    child.stdout.on('data', take);
    child.stderr.on('data', take);
    child.on('exit', (code) => {
      if (code !== 0) console.error(`\n${name} failed:\n${output}`);
      else console.log(`${name}: fine`);
      resolve(code === 0);
    });
  });
}

if (only.length === 0) {
  const projects = ['tsconfig.json', 'tsconfig.shared.json', 'tsconfig.web.json', 'tsconfig.tests.json'];
  const checks = await Promise.all([
    ...projects.map((project) =>
      run(`Types (${project})`, 'node_modules/typescript/bin/tsc', ['-p', project]),
    ),
    run('Lint', 'node_modules/@biomejs/biome/bin/biome', ['check', '--error-on-warnings', '.']),
    run('Imports', 'scripts/check-imports.mjs', []),
  ]);
  if (checks.includes(false)) process.exit(1);
}
if (!isRulesOnly) await buildStale();
const filter = isRulesOnly ? ['--project', 'rules'] : only;
const tests = spawn(
  process.execPath,
  [join(root, 'node_modules', 'vitest', 'vitest.mjs'), 'run', ...filter],
  {
    cwd: root,
    stdio: 'inherit',
  },
);
tests.on('exit', (code) => process.exit(code ?? 1));
