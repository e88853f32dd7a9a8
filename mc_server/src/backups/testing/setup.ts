import { execFileSync } from 'node:child_process';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { RESTORED_CONTENT } from '#node/backup-files';
import type { RestoredContent } from '#shared/types/control/backups';
import { preload } from '../../../../sandbox/preload';
import { type Answer, TestService } from '../../testing/service';

const FAULTS = new URL('faults.mjs', import.meta.url);

/** See faults.mjs beside this file. */
export interface Fault {
  readonly at: string;
  readonly code: string;
  readonly after?: string;
  readonly times?: number;
}

/** A folder with a server in it, and the services that run there. */
export class Setup {
  readonly home = mkdtempSync(join(tmpdir(), 'backups-test-'));
  readonly folder = join(this.home, 'servers', 'My server');
  /** Outside the server folder. */
  readonly backupsRoot = join(this.home, 'backups');
  /** Opening it to read blocks until another process writes. */
  readonly #pipe = join(this.home, 'silent');
  readonly #services: TestService[] = [];

  async start(faults: readonly Fault[] = []): Promise<TestService> {
    const isSilent = faults.some(({ code }) => code === 'SILENT');
    if (isSilent && !existsSync(this.#pipe)) execFileSync('mkfifo', [this.#pipe]);
    const env = faults.length > 0 && {
      UV_THREADPOOL_SIZE: '16',
      SILENT_PIPE: this.#pipe,
      NODE_OPTIONS: preload(FAULTS),
      FAULTS: JSON.stringify(faults),
    };
    const service = await TestService.start(this.folder, { env: env || {} });
    this.#services.push(service);
    return service;
  }

  /** Makes a backup and returns its path. Throws when the backup fails. */
  async backUp(service: TestService, request: object = { backupsRoot: this.backupsRoot }): Promise<string> {
    const answer = await service.post('/backups', request);
    if (answer.status !== 200) throw new Error(JSON.stringify(answer.body));
    return answer.body.backup.path;
  }

  async restore(service: TestService, backupPath: string, request: object = {}): Promise<Answer> {
    const body = { backupPath, backupsRoot: this.backupsRoot, ...request };
    const answer = await service.post('/backups/restore', body);
    if (answer.status === 200) await this.takeRestored(service);
    return answer;
  }

  /** Reads the content of the last restore and deletes its note, as the host does. */
  async takeRestored(service: TestService): Promise<RestoredContent | undefined> {
    const { body } = await service.post('/backups/settle');
    rmSync(join(this.folder, RESTORED_CONTENT), { force: true });
    return body.restored;
  }

  async clear(): Promise<void> {
    await Promise.all(this.#services.map((service) => service.end()));
    await rm(this.home, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
  }
}
