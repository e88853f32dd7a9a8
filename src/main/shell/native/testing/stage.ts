import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { application } from '../../../application';
import type { CompanionProgram, Details } from '../companion';

const here = dirname(fileURLToPath(import.meta.url));

/** What the companion says to each kind of request; see play-companion.mjs. */
export type Exchange = Readonly<Record<string, readonly (Details | string)[]>>;

/** A folder with stand-ins for programs of another system, and the log of what was asked of them. */
export class Stage {
  private constructor(readonly dir: string) {}

  static async set(): Promise<Stage> {
    return new Stage(await mkdtemp(join(tmpdir(), 'companion-')));
  }

  get #log(): string {
    return join(this.dir, 'log');
  }

  async companion(...exchanges: readonly Exchange[]): Promise<CompanionProgram> {
    const file = join(this.dir, 'exchange.json');
    await writeFile(file, JSON.stringify(exchanges));
    return { command: process.execPath, args: [join(here, 'play-companion.mjs'), file, this.#log] };
  }

  /** The companion of macOS itself, with a stand-in for macOS. */
  macCompanion(): CompanionProgram {
    const script = join(application.resourcesDir, 'native', 'macos.js');
    return { command: process.execPath, args: [join(here, 'play-osascript.mjs'), this.#log, script] };
  }

  /** One of the system's tools, which notes how it is called. */
  tool(path: string): Promise<void> {
    const args = [join(here, 'play-tool.mjs'), this.#log, basename(path)];
    return this.program(path, { command: process.execPath, args });
  }

  /** A program at this place below the folder that runs another one, its own arguments behind the given ones. */
  async program(path: string, { command, args }: CompanionProgram): Promise<void> {
    const file = join(this.dir, path);
    await mkdir(dirname(file), { recursive: true });
    const words = [command, ...args].map((word) => `"${word}"`).join(' ');
    await writeFile(file, `#!/bin/sh\nexec ${words} "$@"\n`, { mode: 0o755 });
  }

  /** Everything that was asked, in its order. */
  async log(): Promise<readonly Details[]> {
    const text = await readFile(this.#log, 'utf8').catch(() => '');
    return text
      .split('\n')
      .filter(Boolean)
      .map((line) => JSON.parse(line));
  }

  /** How the tools were called. */
  async calls(): Promise<readonly (readonly string[])[]> {
    return (await this.log())
      .filter((entry) => entry.tool)
      .map(({ tool, args }) => [String(tool), ...(args as readonly string[])]);
  }

  async registry(): Promise<Readonly<Record<string, string>>> {
    return JSON.parse(await readFile(`${this.#log}.registry`, 'utf8'));
  }

  async requests(what: string): Promise<readonly Details[]> {
    return (await this.log()).filter((entry) => entry.do === what);
  }

  strike(): Promise<void> {
    return rm(this.dir, { recursive: true, force: true });
  }
}
