import { mkdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { build } from 'esbuild';
import type { CloudTransferProgressEvent } from '#shared/types/contract/online/shared-worlds';
import { CommandedProgram } from '../../../../testing/commands';
import type { Commands } from './computer-program';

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
  readonly #process = new CommandedProgram<Commands>(({ asksForRole, said }: Message) => {
    if (said?.channel === 'cloud-transfer-progress') this.events.push(said.args?.[0] as never);
    if (asksForRole) void this.#giveRole();
  });

  constructor(
    private readonly program: string,
    private readonly folderOfComputer: string,
    private readonly email: string,
  ) {}

  /** Can start again after `kill`, with the same files. */
  async start(): Promise<this> {
    await this.#process.start(this.program, `--user-data=${join(this.folderOfComputer, 'user-data')}`);
    await this.#process.run('signIn', this.email);
    return this;
  }

  /** Switches to another world, with an empty server folder. */
  async openWorld(world: string): Promise<void> {
    this.#world = world;
    this.folder = join(this.folderOfComputer, world);
    this.events = [];
    this.onRoleAsked = () => {};
    mkdirSync(this.folder, { recursive: true });
    await this.#process.run('addServer', world, this.folder);
  }

  async #giveRole(): Promise<void> {
    await Promise.resolve(this.onRoleAsked()).catch(() => {});
    await this.#process.run('giveRole').catch(() => {});
  }

  upload = () => this.#process.run('upload', this.#world, this.folder);
  download = (options?: object) => this.#process.run('download', this.#world, this.folder, options);
  cancel = () => this.#process.run('cancel');
  peakMemory = () => this.#process.run('peakMemory');
  longestBlock = () => this.#process.run('longestBlock');
  kill = () => this.#process.kill();
}
