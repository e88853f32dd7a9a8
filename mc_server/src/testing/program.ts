import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { BuildOptions } from 'esbuild';

const PREFIX = 'mc-server-for-tests-';
const NAME = 'mc_server.mjs';
/** A build that takes longer must have crashed. */
const LONGEST_BUILD_MS = 60_000;
const KEPT_MS = 60 * 60_000;

/** A digest of all sources, so that a changed source causes a new build. */
function digestOfSources(): string {
  const hash = createHash('sha256');
  for (const folder of ['mc_server/src', 'src/node', 'src/shared']) {
    for (const name of readdirSync(folder, { recursive: true, encoding: 'utf8' }).sort()) {
      if (/(?<!\.test)\.ts$/.test(name)) hash.update(name).update(readFileSync(join(folder, name)));
    }
  }
  return hash.update(readFileSync('package-lock.json')).digest('hex').slice(0, 16);
}

const ageOf = (path: string) => Date.now() - (statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0);

function removeOldBuilds(): void {
  for (const name of readdirSync(tmpdir()).filter((name) => name.startsWith(PREFIX))) {
    const path = join(tmpdir(), name);
    try {
      if (ageOf(path) > KEPT_MS) rmSync(path, { recursive: true, force: true });
    } catch {} // another user's build
  }
}

async function buildInto(outdir: string): Promise<void> {
  const { build, stop } = await import('esbuild');
  const scripts = new URL('../../../scripts/build.mjs', import.meta.url).href;
  const { nodeBuild } = (await import(scripts)) as { nodeBuild: BuildOptions };
  const entryPoints = { mc_server: 'mc_server/src/index.ts' };
  await build({ ...nodeBuild, entryPoints, outdir, splitting: true, outExtension: { '.js': '.mjs' } });
  await stop(); // its process would otherwise stay in memory during the test file
}

/**
 * Builds the service separately from the application's own build, which tests must not disturb. Test files that run
 * in parallel share one build: the first one builds, the others wait.
 */
export async function buildService(): Promise<string> {
  const place = join(tmpdir(), PREFIX + digestOfSources());
  const underWay = `${place}.new`;
  while (!existsSync(place)) {
    if (existsSync(underWay) && ageOf(underWay) > LONGEST_BUILD_MS) {
      rmSync(underWay, { recursive: true, force: true });
    }
    try {
      mkdirSync(underWay);
    } catch {
      await sleep(50);
      continue;
    }
    removeOldBuilds();
    await buildInto(underWay);
    renameSync(underWay, place);
  }
  return join(place, NAME);
}
