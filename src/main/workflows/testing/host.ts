/*
 * Bundles a host program with esbuild and runs it as a child process, so that a test can give it
 * work over IPC and kill it. `TestHost` spawns the path that `buildHost` returns, collects the
 * child's messages in `reports`, and wakes a waiting test on each message and on exit.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import type { BuildOptions } from 'esbuild';
import { buildService } from '../../../../mc_server/src/testing/program';
import type { HostReport, StartRequest } from './host-process';

/** Builds a host that can be killed, together with the control service, and returns the path of its program. */
export async function buildHost(folder: string, program = 'host-process'): Promise<string> {
  const dist = join(folder, 'dist');
  mkdirSync(dist, { recursive: true });
  symlinkSync(await buildService(), join(dist, 'mc_server.js'));
  const { build, stop } = await import('esbuild');
  const scripts = new URL('../../../../scripts/build.mjs', import.meta.url).href;
  const { nodeBuild } = (await import(scripts)) as { nodeBuild: BuildOptions };
  const outfile = join(dist, 'host.mjs');
  await build({ ...nodeBuild, entryPoints: [`src/main/workflows/testing/${program}.ts`], outfile });
  await stop();
  return outfile;
}

/** A running host. */
export class TestHost {
  readonly process: ChildProcess;
  readonly reports: HostReport[] = [];
  output = '';
  /**
   * Holds a single resolver, so only one `waitForReports` call may be pending at a time.
   */
  #changed = () => {};

  constructor(program: string, userData: string, env: NodeJS.ProcessEnv = {}) {
    this.process = spawn(process.execPath, [program, `--user-data=${userData}`], {
      stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
      env: { ...process.env, ...env },
    });
    this.process.on('message', (report: HostReport) => {
      this.reports.push(report);
      this.#changed();
    });
    this.process.on('exit', () => this.#changed());
    for (const stream of [this.process.stdout, this.process.stderr]) {
      stream?.on('data', (chunk) => {
        this.output += chunk;
      });
    }
  }

  startServer(request: StartRequest): void {
    this.process.send(request);
  }

  /** Returns the reports about this number of servers. */
  async waitForReports(count: number): Promise<readonly HostReport[]> {
    // The count covers all reports since the start: after one report, asking for 2 waits for one
    // more. The loop checks again after each wake-up, since an exit also wakes it.
    while (this.reports.length < count) {
      if (this.#hasEnded) throw new Error(`The host ended: ${this.output}`);
      await new Promise<void>((resolve) => {
        this.#changed = resolve;
      });
    }
    return this.reports;
  }

  get #hasEnded(): boolean {
    // A process killed by a signal keeps `exitCode` at null, so `signalCode` is needed too.
    return this.process.exitCode !== null || this.process.signalCode !== null;
  }

  /** Lets the servers save first, unless the host is killed. */
  async end(signal: NodeJS.Signals = 'SIGTERM'): Promise<void> {
    // An ended process emits no further "exit", so waiting for one would never finish.
    if (this.#hasEnded) return;
    this.process.kill(signal);
    await once(this.process, 'exit');
  }
}
