import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { type Answer, TestService } from '../../testing/service';

const FAULTS = fileURLToPath(new URL('faults.mjs', import.meta.url));

/** As faults.mjs beside this file knows it. */
export interface Fault {
  readonly at: string;
  readonly code: string;
  readonly after?: string;
}

/** Small disks of their own need the rights of root, and a system that has them. */
export const canMount = process.platform === 'linux' && process.getuid?.() === 0;

/** A folder with a server in it, and its services. */
export class Stage {
  readonly home = mkdtempSync(join(tmpdir(), 'backups-test-'));
  readonly folder = join(this.home, 'servers', 'My server');
  /** Outside of the server folder. */
  readonly backupsRoot = join(this.home, 'backups');
  readonly #services: TestService[] = [];
  readonly #mounts: string[] = [];

  async start(faults: readonly Fault[] = []): Promise<TestService> {
    const env = faults.length > 0 && {
      NODE_OPTIONS: `--import "file://${FAULTS}"`,
      FAULTS: JSON.stringify(faults),
    };
    const service = await TestService.start(this.folder, { env: env || {} });
    this.#services.push(service);
    return service;
  }

  /** Makes a backup, which has to succeed, and answers its path. */
  async backUp(service: TestService, request: object = { backupsRoot: this.backupsRoot }): Promise<string> {
    const answer = await service.post('/backups', request);
    if (answer.status !== 200) throw new Error(JSON.stringify(answer.body));
    return answer.body.backup.path;
  }

  restore(service: TestService, backupPath: string, request: object = {}): Promise<Answer> {
    return service.post('/backups/restore', { backupPath, backupsRoot: this.backupsRoot, ...request });
  }

  /** Puts a small disk in a place. */
  mount(folder: string, size: string): void {
    mkdirSync(folder, { recursive: true });
    execFileSync('mount', ['-t', 'tmpfs', '-o', `size=${size}`, 'tmpfs', folder]);
    this.#mounts.push(folder);
  }

  async clear(): Promise<void> {
    await Promise.all(this.#services.map((service) => service.end()));
    for (const folder of this.#mounts) execFileSync('umount', ['-l', folder]);
    rmSync(this.home, { recursive: true, force: true });
  }
}
