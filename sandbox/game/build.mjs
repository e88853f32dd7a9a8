// Packs Game.java into game.jar, which lies beside it so that tests need no compiler. Run it after every change of
// the source: `node sandbox/game/build.mjs`. It needs a JDK of version 17 or newer.
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const here = dirname(fileURLToPath(import.meta.url));
const source = join(here, 'Game.java');
const classes = mkdtempSync(join(tmpdir(), 'game-jar-'));
const run = (program, ...args) => execFileSync(program, args, { stdio: 'inherit' });
try {
  const digest = createHash('sha256').update(readFileSync(source)).digest('hex');
  const manifest = join(classes, 'manifest');
  writeFileSync(manifest, `Main-Class: Game\nSource: ${digest.slice(0, 32)}\n`);
  run('javac', '--release', '8', '-Xlint:-options', '-encoding', 'UTF-8', '-d', join(classes, 'out'), source);
  const jar = join(here, 'game.jar');
  run(
    'jar',
    '--create',
    '--file',
    jar,
    '--manifest',
    manifest,
    '--date',
    '2026-01-01T00:00:00Z',
    '-C',
    join(classes, 'out'),
    '.',
  );
} finally {
  rmSync(classes, { recursive: true, force: true });
}
