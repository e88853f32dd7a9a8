import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { build } from 'esbuild';
import type { CloudTransferProgressEvent } from '#shared/types/contract/online/shared-worlds';

/** Builds the program of a computer, and answers where it is. Whoever asks removes it. */
export async function buildComputer(): Promise<string> {
  const outfile = resolve('dist/tools', `computer-${process.pid}.mjs`); // from there it finds the libraries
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

/** A computer on which somebody is signed in, and has a copy of one world after the other. */
export class Computer {
  folder = '';
  events: CloudTransferProgressEvent[] = [];
  /** Called when an upload asks for the role of the host once more; it goes on after the answer. */
  onRoleAsked: () => unknown = () => {};
  #world = '';
  #process: ChildProcess | undefined;
  #last = 0;

  constructor(
    private readonly program: string,
    private readonly place: string,
    private readonly email: string,
  ) {}

  /** Also after it was killed: its disk is as it was. */
  async start(): Promise<this> {
    const child = fork(this.program, [`--user-data=${join(this.place, 'user-data')}`]);
    this.#process = child;
    child.on('message', ({ asksForRole, said }: Message) => {
      if (said?.channel === 'cloud-transfer-progress') this.events.push(said.args?.[0] as never);
      if (asksForRole) void this.#giveRole();
    });
    await once(child, 'message');
    await this.#order('signIn', this.email);
    return this;
  }

  /** From now on it is about this world, of which there is an empty folder. */
  async enter(world: string): Promise<void> {
    this.#world = world;
    this.folder = join(this.place, world);
    this.events = [];
    this.onRoleAsked = () => {};
    mkdirSync(this.folder, { recursive: true });
    await this.#order('addServer', world, this.folder);
  }

  async #giveRole(): Promise<void> {
    await Promise.resolve(this.onRoleAsked()).catch(() => {});
    await this.#order('giveRole').catch(() => {});
  }

  #order<Answer>(name: string, ...args: readonly unknown[]): Promise<Answer> {
    const child = this.#process;
    const id = ++this.#last;
    return new Promise((resolve, reject) => {
      const ended = () => reject(new Error('It was killed'));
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

  upload = () => this.#order<{ readonly hasChanges: boolean }>('upload', this.#world, this.folder);
  download = (options?: object) => this.#order('download', this.#world, this.folder, options);
  cancel = () => this.#order('cancel');
  memory = () => this.#order<number>('memory');
  pause = () => this.#order<number>('pause');

  async kill(): Promise<void> {
    const child = this.#process;
    if (!child || child.exitCode !== null || child.signalCode !== null) return;
    child.kill('SIGKILL');
    await once(child, 'exit');
  }
}
