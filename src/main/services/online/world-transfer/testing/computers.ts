import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { build } from 'esbuild';
import type { CloudTransferProgressEvent } from '#shared/types/contract/online/shared-worlds';

/** Builds the program for `Computer` and returns its path. The caller deletes the file. */
export async function buildComputer(): Promise<string> {
  const outfile = resolve('dist/tools', `computer-${process.pid}.mjs`); // from there the program finds node_modules
  await build({
    bundle: true,
    platform: 'node',
    target: 'node20',
    format: 'esm',
    packages: 'external',
    entryPoints: [resolve('src/main/services/online/world-transfer/testing/computer-program.ts')],
    outfile,
  });
  return outfile;
}

interface Message {
  readonly id?: number;
  readonly answer?: unknown;
  readonly failure?: string;
  readonly asksForRole?: boolean;
  readonly said?: { readonly channel?: string; readonly args?: readonly unknown[] };
}

/** The computer of a signed-in member, for tests with one world after the other. */
export class Computer {
  folder = '';
  events: CloudTransferProgressEvent[] = [];
  /** Called when an upload confirms the host role. The upload waits for the result. */
  onRoleAsked: () => unknown = () => {};
  #world = '';
  #process: ChildProcess | undefined;
  #lastId = 0;

  constructor(
    private readonly program: string,
    private readonly folderOfComputer: string,
    private readonly email: string,
  ) {}

  /** Can start again after `kill`, with the same files. */
  async start(): Promise<this> {
    const child = fork(this.program, [`--user-data=${join(this.folderOfComputer, 'user-data')}`]);
    this.#process = child;
    child.on('message', ({ asksForRole, said }: Message) => {
      if (said?.channel === 'cloud-transfer-progress') this.events.push(said.args?.[0] as never);
      if (asksForRole) void this.#giveRole();
    });
    await once(child, 'message');
    await this.#run('signIn', this.email);
    return this;
  }

  /** Switches to another world, with an empty server folder. */
  async openWorld(world: string): Promise<void> {
    this.#world = world;
    this.folder = join(this.folderOfComputer, world);
    this.events = [];
    this.onRoleAsked = () => {};
    mkdirSync(this.folder, { recursive: true });
    await this.#run('addServer', world, this.folder);
  }

  async #giveRole(): Promise<void> {
    await Promise.resolve(this.onRoleAsked()).catch(() => {});
    await this.#run('giveRole').catch(() => {});
  }

  #run<Answer>(name: string, ...args: readonly unknown[]): Promise<Answer> {
    const child = this.#process;
    const id = ++this.#lastId;
    return new Promise((resolve, reject) => {
      const ended = () => reject(new Error('The computer was killed'));
      if (!child?.connected) return ended();
      const hear = (message: Message) => {
        if (message.id !== id) return;
        child.off('message', hear).off('exit', ended);
        if (message.failure === undefined) resolve(message.answer as Answer);
        else reject(new Error(message.failure));
      };
      child.on('message', hear).once('exit', ended);
      child.send({ id, name, args });
    });
  }

  upload = () => this.#run<{ readonly hasChanges: boolean }>('upload', this.#world, this.folder);
  download = (options?: object) => this.#run('download', this.#world, this.folder, options);
  cancel = () => this.#run('cancel');
  memory = () => this.#run<number>('memory');
  pause = () => this.#run<number>('pause');

  async kill(): Promise<void> {
    const child = this.#process;
    if (!child || child.exitCode !== null || child.signalCode !== null) return;
    child.kill('SIGKILL');
    await once(child, 'exit');
  }
}
