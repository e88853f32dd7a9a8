import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { TestService } from '../testing/service';
import { contentOf, putFiles } from './testing/folders';

let home: string;
let folder: string;
const services: TestService[] = [];

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'backups-test-'));
  folder = join(home, 'My server');
});
afterEach(async () => {
  await Promise.all(services.splice(0).map((service) => service.end('SIGKILL')));
  rmSync(home, { recursive: true, force: true });
});

test('first', async () => {
  putFiles(folder, {
    'world/level.dat': 'old level',
    'world/région/r.0.0.mca': Buffer.alloc(3_000_000, 'abc'),
    'ops.json': '[]',
    'plugins/X/permissions.json': 'p',
    'plugins/X/config.yml': 'c',
    'logs/latest.log': 'l',
  });
  const service = await TestService.start(folder);
  services.push(service);
  const made = await service.post('/backups');
  console.log(made);
  const before = contentOf(folder);
  putFiles(folder, { 'world/level.dat': 'new', 'world/new': 'n', 'logs/2.log': 'x' });
  console.log(await service.post('/backups/restore', { backupPath: made.body.backup.path }));
  console.log(before, contentOf(folder), contentOf(home, /My server/));
  console.log(
    service.output
      .split('\n')
      .filter((l) => !l.startsWith('{'))
      .join('\n'),
  );
});
