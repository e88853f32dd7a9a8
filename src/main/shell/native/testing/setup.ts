import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { application } from '../../../application';
import type { Details, HelperProgram } from '../desktop-helper';

const here = dirname(fileURLToPath(import.meta.url));

/** The helper's reactions to each kind of request; see play-helper.mjs. */
export type Exchange = Readonly<Record<string, readonly (Details | string)[]>>;

/** A folder with substitutes for another system's programs, and a log of their calls. */
export class Setup {
  private constructor(readonly dir: string) {}

  static async set(): Promise<Setup> {
    return new Setup(await mkdtemp(join(tmpdir(), 'helper-')));
  }

  get #log(): string {
    return join(this.dir, 'log');
  }

  async helper(...exchanges: readonly Exchange[]): Promise<HelperProgram> {
    const file = join(this.dir, 'exchange.json');
    await writeFile(file, JSON.stringify(exchanges));
    return { command: process.execPath, args: [join(here, 'play-helper.mjs'), file, this.#log] };
  }

  /** The real macOS script, with a substitute for macOS. */
  macHelper(): HelperProgram {
    const script = join(application.resourcesDir, 'native', 'macos.js');
    return { command: process.execPath, args: [join(here, 'play-osascript.mjs'), this.#log, script] };
  }

  /** A system tool that records its calls. */
  tool(path: string): Promise<void> {
    const args = [join(here, 'play-tool.mjs'), this.#log, basename(path)];
    return this.program(path, { command: process.execPath, args });
  }

  /** Creates a program at this path that runs another one, with its own arguments after the given ones. */
  async program(path: string, { command, args }: HelperProgram): Promise<void> {
    const file = join(this.dir, path);
    await mkdir(dirname(file), { recursive: true });
    const words = [command, ...args].map((word) => `"${word}"`).join(' ');
    await writeFile(file, `#!/bin/sh\nexec ${words} "$@"\n`, { mode: 0o755 });
  }

  /** All recorded calls, in order. */
  async log(): Promise<readonly Details[]> {
    const text = await readFile(this.#log, 'utf8').catch(() => '');
    return text
      .split('\n')
      .filter(Boolean)
      .map((line) => JSON.parse(line));
  }

  /** The recorded calls of system tools. */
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

  remove(): Promise<void> {
    return rm(this.dir, { recursive: true, force: true });
  }
}
