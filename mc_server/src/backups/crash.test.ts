/*
 * Interrupts a restore at one point after another and tabulates which state the server folder ends
 * in. One service makes a single backup, which later rounds share. Each round then builds a
 * changed folder, restores into it with a fault injected, and starts a second service without the
 * fault. Rounds go on until a restore answers with no fault reported.
 */
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { test } from 'vitest';
import { TestService } from '../testing/service';
import { contentOf, putFiles } from './testing/folders';

const faults = fileURLToPath(new URL('testing/faults.mjs', import.meta.url));
const withFault = (fault: object) => ({
  env: { NODE_OPTIONS: `--import "file://${faults}"`, FAULTS: JSON.stringify(fault) },
});
/**
 * Must be a JSON array, because it is spread in front of each round's own fault.
 */
const EXTRA = process.env.EXTRA ? JSON.parse(process.env.EXTRA) : [];

test('crash', async () => {
  const home = mkdtempSync(join(tmpdir(), 'backups-crash-'));
  const old = (folder: string) =>
    putFiles(folder, {
      'world/level.dat': 'old level',
      'world/region/r.0.0.mca': 'region',
      'ops.json': '[]',
      'plugins/X/permissions.json': 'p',
      'plugins/X/config.yml': 'c',
      'logs/latest.log': 'l',
    });
  const change = (folder: string) => putFiles(folder, { 'world/level.dat': 'new', 'world/new': 'n' });
  const folder = join(home, '0', 'My server');
  const backupsRoot = join(home, 'backups');
  old(folder);
  const service = await TestService.start(folder);
  const made = await service.post('/backups', { backupsRoot });
  await service.end();
  const wanted = JSON.stringify(contentOf(folder));
  change(folder);
  const now = JSON.stringify(contentOf(folder));
  const seen: string[] = [];
  let done = 0;
  let next = 1;
  const lane = async () => {
    while (!done) {
      // No await separates reading from incrementing, so two lanes never get the same number.
      const from = next++;
      // A restore puts its swap and old folders beside the server folder, so each round needs a
      // parent of its own.
      const home2 = join(home, String(from));
      const folder = join(home2, 'My server');
      old(folder);
      change(folder);
      const fault = {
        at: 'old-server|restore-swap|restoring',
        from,
        then: process.env.THEN ?? 'die',
        once: !!process.env.ONCE,
      };
      const service = await TestService.start(folder, withFault([...EXTRA, fault]));
      const answer = await service
        .post('/backups/restore', { backupPath: made.body.backup.path, backupsRoot })
        .catch(() => undefined);
      if (answer && !service.output.includes('FAULT')) {
        done = from;
        console.log(from, answer);
        await service.end();
        continue;
      }
      // If reading the folder throws, c0 stays empty and the row says "neither".
      let c0 = ''; try { c0 = JSON.stringify(contentOf(folder)); } catch {}
      await service.end();
      const phase = [...service.output.matchAll(/"phase":"(\w+)"/g)].at(-1)?.[1];
      const between = JSON.stringify(contentOf(home2, /backups/));
      // The verdict waits for this start, since an exchange cut off between its two renames is
      // left for a later service to settle.
      const after = await TestService.start(folder);
      await after.end();
      const c = JSON.stringify(contentOf(folder));
      const state = c === wanted ? 'restored' : c === now ? 'as before' : `BROKEN ${c}`;
      seen.push(
        `${from} ${phase} ${answer?.status} ${c0 === wanted ? 'restored' : c0 === now ? 'as before' : 'neither'} -> ${state} ${Object.keys(contentOf(home2, /My server/))}`,
      );
      if (state.startsWith('BROKEN')) console.log(from, phase, between, after.output);
    }
  };
  await Promise.all([1, 2, 3, 4, 5].map(lane));
  // Lanes finish out of order; comparing the leading numbers puts round 10 after round 9.
  console.log(seen.sort((a, b) => Number.parseInt(a) - Number.parseInt(b)).join('\n'));
  rmSync(home, { recursive: true });
}, 300_000);
