import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { once } from 'node:events';
import { constants } from 'node:fs';
import { access } from 'node:fs/promises';
import { delimiter, resolve } from 'node:path';
import { codeOf } from '#node/errors';
import { unicodeEnvironment } from '#node/locale';
import { endGroup, startProgram } from '#node/processes';
import { addLine, attachPromptAutoAnswer, readLines } from '../console';
import type { LaunchPlan } from './launch';

/** How long a game may take to end after it was asked to. */
export interface StopLimits {
  /** Without a word on its console. */
  readonly quietMs: number;
  /** In all, however much it still says. */
  readonly longestMs: number;
  /** For the signal that follows, before it is forced. */
  readonly graceMs: number;
}

const LIMITS: StopLimits = { quietMs: 30_000, longestMs: 5 * 60_000, graceMs: 10_000 };

const onWindows = process.platform === 'win32';

/**
 * Waits for a line and becomes the program, which keeps its process number: so the number can be noted before the game
 * runs. A service that dies in between closes the input, and nothing is launched.
 */
const HELD = 'read -r go && exec "$0" "$@"';

/** Fails as a launch would; the waiting shell could tell of a missing program only by its exit. */
export async function checkProgram(command: string, folder: string): Promise<void> {
  const folders = command.includes('/') ? [folder] : (process.env.PATH ?? '').split(delimiter);
  let code: string | undefined;
  for (const place of onWindows ? [] : folders) {
    try {
      return await access(resolve(place, command), constants.X_OK);
    } catch (error) {
      code = codeOf(error);
    }
  }
  if (code) throw Object.assign(new Error(`spawn ${command} ${code}`), { code });
}

/** A game from its launch on: a program and whatever it starts, such as the Java below a start script. */
export class GameProcess {
  readonly child: ChildProcessWithoutNullStreams;
  /** What was launched: the game, or the shell of a start script. */
  readonly command: string;
  /** It has a process number, and runs as soon as `letGo` is called. Fails when the program cannot be started. */
  readonly launched: Promise<unknown>;
  /** The exit code, once the program and its outputs have ended. */
  readonly closed: Promise<number | null>;
  /** Everything that it had started has ended too. */
  readonly gone: Promise<void>;
  #isKilled = false;
  #lastOutputAt = 0;

  constructor({ command, args }: LaunchPlan, folder: string) {
    this.command = command;
    const options = { cwd: folder, env: unicodeEnvironment(), stdio: 'pipe' } as const;
    this.child = onWindows
      ? startProgram(command, args, options)
      : startProgram('/bin/sh', ['-c', HELD, command, ...args], options);
    this.launched = once(this.child, 'spawn');
    this.closed = new Promise((resolve) => this.child.once('close', resolve));
    this.gone = this.closed.then(() => endGroup(this.child)).catch(() => {});
    // `launched` and `closed` tell what there is to tell.
    this.child.on('error', () => {});
    this.child.stdin.on('error', () => {});
    this.#readLines('stdout');
    this.#readLines('stderr');
    attachPromptAutoAnswer(this.child);
  }

  /** Lets the program run. Windows has no way to hold it back: there it runs already. */
  letGo(): void {
    if (!onWindows) this.child.stdin.write('\n');
  }

  #readLines(stream: 'stdout' | 'stderr'): void {
    readLines(this.child[stream], (line) => addLine(line.trimEnd(), stream));
    this.child[stream].on('data', () => {
      this.#lastOutputAt = performance.now();
    });
  }

  /** It may take a little longer until it is gone. */
  get isKilled(): boolean {
    return this.#isKilled;
  }

  /** Writes one line to its console. Answers false when it no longer listens. */
  write(line: string): boolean {
    const { stdin } = this.child;
    if (stdin.writable) stdin.write(`${line}\n`);
    return stdin.writable;
  }

  /** At once, and without a chance to save. */
  kill(): void {
    this.#force(0).catch(() => {});
  }

  /** Asks it to save and end, and forces it when it falls silent without doing so. Answers when it has closed. */
  async stop({ quietMs, longestMs, graceMs }: StopLimits = LIMITS): Promise<void> {
    this.write('stop');
    const askedAt = performance.now();
    for (;;) {
      const until = Math.min(askedAt + longestMs, Math.max(askedAt, this.#lastOutputAt) + quietMs);
      const left = until - performance.now();
      if (left <= 0) break;
      if (await this.#closesWithin(left)) return;
    }
    await this.#force(graceMs);
  }

  async #force(graceMs: number): Promise<void> {
    this.#isKilled = true;
    await endGroup(this.child, { graceMs });
    if (await this.#closesWithin(1000)) return;
    // Something that has left the group still holds the outputs.
    for (const output of [this.child.stdout, this.child.stderr]) output.destroy();
    await this.closed;
  }

  async #closesWithin(ms: number): Promise<boolean> {
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise<false>((resolve) => {
      timer = setTimeout(resolve, ms, false);
    });
    const closed = await Promise.race([this.closed.then(() => true), late]);
    clearTimeout(timer);
    return closed;
  }
}
