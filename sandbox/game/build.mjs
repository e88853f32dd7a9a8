// Packs the sources beside it into game.jar, so that tests need no compiler. Run it after every change of them: `node
// sandbox/game/build.mjs`. It needs JDK 17 or newer.
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const here = dirname(fileURLToPath(import.meta.url));
const sources = ['Game.java', 'PlayerLists.java'].map((name) => join(here, name));
const classes = mkdtempSync(join(tmpdir(), 'game-jar-'));
const run = (program, ...args) => execFileSync(program, args, { stdio: 'inherit' });
try {
  const hash = createHash('sha256');
  for (const source of sources) hash.update(readFileSync(source));
  const digest = hash.digest('hex');
  const manifest = join(classes, 'manifest');
  writeFileSync(manifest, `Main-Class: Game\nSource: ${digest.slice(0, 32)}\n`);
  run(
    'javac',
    '--release',
    '8',
    '-Xlint:-options',
    '-encoding',
    'UTF-8',
    '-d',
    join(classes, 'out'),
    ...sources,
  );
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
