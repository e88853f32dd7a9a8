import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';
import { userIdOf } from '../../../../../../sandbox/backend';
import { nodeBuild } from '../../../../../../scripts/build.mjs';
import { CommandedProgram } from '../../../../testing/commands';
import type { Commands } from './member-program';

export async function buildMember(folder: string): Promise<string> {
  const outfile = join(folder, 'member.mjs');
  const entry = 'src/main/services/online/shared-worlds/testing/member-program.ts';
  const options = { ...nodeBuild, entryPoints: [entry], outfile, sourcemap: false };
  await build(options as Parameters<typeof build>[0]);
  return outfile;
}

/** A member of the group with a computer of their own. */
export class Member {
  isGameOn = false;
  readonly folder: string;
  readonly #process = new CommandedProgram<Commands>(({ isGameOn }: { readonly isGameOn?: boolean }) => {
    if (isGameOn === undefined) return;
    this.isGameOn = isGameOn;
    this.onGame(this);
  });
  readonly command = this.#process.run.bind(this.#process);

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
    return this.#process.isUp;
  }

  get output(): string {
    return this.#process.output;
  }

  /** Starts the application, also after a crash: the files on disk are unchanged. */
  async boot(): Promise<this> {
    const userData = `--user-data=${join(this.place, 'user-data')}`;
    const owns = this.isOwner ? 'owner' : 'member';
    await this.#process.start(this.program, userData, this.world, this.folder, userIdOf(this.email), owns);
    await this.command('signIn', this.email);
    return this;
  }

  /** Simulates a power failure: application and game end at once. */
  async kill(): Promise<void> {
    await this.#process.kill();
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
