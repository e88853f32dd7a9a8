import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';
import { userIdOf } from '../../../../../../sandbox/backend';
import { nodeBuild } from '../../../../../../scripts/build.mjs';
import type { Commands } from './member-program';

export async function buildMember(folder: string): Promise<string> {
  const outfile = join(folder, 'member.mjs');
  const entry = 'src/main/services/online/shared-worlds/testing/member-program.ts';
  const options = { ...nodeBuild, entryPoints: [entry], outfile, sourcemap: false };
  await build(options as Parameters<typeof build>[0]);
  return outfile;
}

interface Message {
  readonly command?: number;
  readonly answer?: unknown;
  readonly failure?: string;
  readonly code?: string;
  readonly isGameOn?: boolean;
}

/** Why a command failed. `code` is the code of a failure that the user would see. */
export class Refusal extends Error {
  constructor(
    message: string,
    readonly code?: string,
  ) {
    super(message);
  }
}

/** A member of the group with a computer of their own. */
export class Member {
  isGameOn = false;
  readonly folder: string;
  output = '';
  #process: ChildProcess | undefined;
  #last = 0;

  constructor(
    private readonly program: string,
    private readonly place: string,
    readonly email: string,
    private readonly world: string,
    private readonly isOwner: boolean,
    private readonly onGame: (member: Member) => void = () => {},
  ) {
    this.folder = join(place, 'server');
    mkdirSync(this.folder, { recursive: true });
  }

  get isUp(): boolean {
    return this.#process?.connected === true;
  }

  /** Starts the application, also after a crash: the files on disk are unchanged. */
  async boot(): Promise<this> {
    const userData = `--user-data=${join(this.place, 'user-data')}`;
    const owns = this.isOwner ? 'owner' : 'member';
    const child = fork(this.program, [userData, this.world, this.folder, userIdOf(this.email), owns], {
      silent: true,
    });
    this.#process = child;
    for (const stream of [child.stdout, child.stderr]) {
      stream?.on('data', (text) => {
        this.output = (this.output + text).slice(-20_000);
      });
    }
    child.on('message', ({ isGameOn }: Message) => {
      if (isGameOn === undefined) return;
      this.isGameOn = isGameOn;
      this.onGame(this);
    });
    await once(child, 'message');
    await this.command('signIn', this.email);
    return this;
  }

  async command<Name extends keyof Commands>(
    name: Name,
    ...args: Parameters<Commands[Name]>
  ): Promise<Awaited<ReturnType<Commands[Name]>>> {
    const child = this.#process;
    const command = ++this.#last;
    const answer = await new Promise((resolve, reject) => {
      const ended = () => reject(new Refusal('The member process was killed'));
      if (!child?.connected) return ended();
      const hear = (message: Message) => {
        if (message.command !== command) return;
        child.off('message', hear).off('exit', ended);
        if (message.failure === undefined) resolve(message.answer);
        else reject(new Refusal(message.failure, message.code));
      };
      child.on('message', hear).once('exit', ended);
      child.send({ command, name, args });
    });
    return answer as Awaited<ReturnType<Commands[Name]>>;
  }

  /** Simulates a power failure: application and game end at once. */
  async kill(): Promise<void> {
    const child = this.#process;
    if (!child || child.exitCode !== null || child.signalCode !== null) return;
    child.kill('SIGKILL');
    await once(child, 'exit');
    this.isGameOn = false;
  }

  /** The world in the server's folder, and the worlds in copies that were set aside. */
  worlds(): { readonly own: string; readonly aside: readonly string[] } {
    const read = (folder: string) => {
      try {
        return readFileSync(join(this.place, folder, 'world/level.dat'), 'utf8');
      } catch {
        return '';
      }
    };
    const aside = readdirSync(this.place).filter((name) => /^server[-.]/.test(name));
    return { own: read('server'), aside: aside.map(read) };
  }
}
