import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { CompanionProgram, Details } from '../companion';

const player = join(dirname(fileURLToPath(import.meta.url)), 'playCompanion.mjs');

/** What the companion says to each kind of request; see playCompanion.mjs. */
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
    return { command: process.execPath, args: [player, file, this.#log] };
  }

  /** An executable at this place that runs another program with its own arguments behind the given ones. */
  async standIn(path: string, { command, args }: CompanionProgram): Promise<void> {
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

  async requests(what: string): Promise<readonly Details[]> {
    return (await this.log()).filter((entry) => entry.do === what);
  }

  strike(): Promise<void> {
    return rm(this.dir, { recursive: true, force: true });
  }
}
