// Packs Installer.java into installer.jar beside it, so that tests need no compiler. Run it after every change of the
// source: `node sandbox/installer/build.mjs`. It needs JDK 17 or newer.
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const here = import.meta.dirname;
const source = join(here, 'Installer.java');
const work = mkdtempSync(join(tmpdir(), 'installer-jar-'));
const run = (program, ...args) => execFileSync(program, args, { stdio: 'inherit' });
try {
  const digest = createHash('sha256').update(readFileSync(source)).digest('hex');
  writeFileSync(join(work, 'manifest'), `Main-Class: Installer\nSource: ${digest.slice(0, 32)}\n`);
  run('javac', '--release', '8', '-Xlint:-options', '-d', join(work, 'out'), source);
  const options = [`--file=${join(here, 'installer.jar')}`, `--manifest=${join(work, 'manifest')}`];
  run('jar', '--create', '--date=2026-01-01T00:00:00Z', ...options, '-C', join(work, 'out'), '.');
} finally {
  rmSync(work, { recursive: true, force: true });
}
