import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import type { BuildOptions } from 'esbuild';
import { buildService } from '../../../../mc_server/src/testing/program';
import type { HostSays, StartOrder } from './host-process';

/** Builds a host that can be killed, together with the control service, and returns the path of its program. */
export async function buildHost(folder: string): Promise<string> {
  const dist = join(folder, 'dist');
  mkdirSync(dist, { recursive: true });
  symlinkSync(await buildService(), join(dist, 'mc_server.js'));
  const { build, stop } = await import('esbuild');
  const scripts = new URL('../../../../scripts/build.mjs', import.meta.url).href;
  const { nodeBuild } = (await import(scripts)) as { nodeBuild: BuildOptions };
  const outfile = join(dist, 'host.mjs');
  await build({ ...nodeBuild, entryPoints: ['src/main/workflows/testing/host-process.ts'], outfile });
  await stop();
  return outfile;
}

/** A running host. */
export class TestHost {
  readonly process: ChildProcess;
  readonly said: HostSays[] = [];
  output = '';
  #changed = () => {};

  constructor(program: string, userData: string, env: NodeJS.ProcessEnv = {}) {
    this.process = spawn(process.execPath, [program, `--user-data=${userData}`], {
      stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
      env: { ...process.env, ...env },
    });
    this.process.on('message', (said: HostSays) => {
      this.said.push(said);
      this.#changed();
    });
    this.process.on('exit', () => this.#changed());
    for (const stream of [this.process.stdout, this.process.stderr]) {
      stream?.on('data', (chunk) => {
        this.output += chunk;
      });
    }
  }

  order(order: StartOrder): void {
    this.process.send(order);
  }

  /** Returns the reports about this number of servers. */
  async hears(count: number): Promise<readonly HostSays[]> {
    while (this.said.length < count) {
      if (this.process.exitCode !== null) throw new Error(`The host ended: ${this.output}`);
      await new Promise<void>((resolve) => {
        this.#changed = resolve;
      });
    }
    return this.said;
  }

  /** Lets the servers save first, unless the host is killed. */
  async end(signal: NodeJS.Signals = 'SIGTERM'): Promise<void> {
    if (this.process.exitCode !== null || this.process.signalCode !== null) return;
    this.process.kill(signal);
    await once(this.process, 'exit');
  }
}
