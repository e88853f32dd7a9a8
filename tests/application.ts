import { type ChildProcess, spawn } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright-core';
import { isAlive } from '#node/processes';
import { version } from '../package.json';
import { freePort } from '../sandbox/free-port';

export { freePort };

/** Tests and benchmarks run in the project's folder, wherever their own code was built. */
const ROOT = process.cwd();

/** Deletes the homes of killed tests. The name of each home contains the id of its process. */
function removeAbandoned(homes: string): void {
  for (const name of readdirSync(homes)) {
    const [, pid] = /^user-(\d+)-/.exec(name) ?? [];
    if (pid && !isAlive(Number(pid)))
      rmSync(join(homes, name), { recursive: true, force: true, maxRetries: 5 });
  }
}

export interface LaunchOptions {
  readonly args?: readonly string[];
  readonly env?: NodeJS.ProcessEnv;
  /** The user starts the application for the first time and sees its first questions. */
  readonly isNewcomer?: boolean;
  /** The program of an installed package, instead of the checkout. */
  readonly program?: string;
}

/**
 * Runs the real application like `npm start`, for a separate user. The user's home is below `dist`, with a
 * separate folder for temporary files: no server may be inside that folder, and the checkout may itself be in
 * the system's.
 */
export class TestUser {
  readonly home: string;
  readonly userData: string;
  readonly #temporary = mkdtempSync(join(tmpdir(), 'v-'));
  readonly #applications: RunningApplication[] = [];

  constructor() {
    const homes = join(ROOT, 'dist', 'test-users');
    mkdirSync(homes, { recursive: true });
    removeAbandoned(homes);
    this.home = mkdtempSync(join(homes, `user-${process.pid}-`));
    this.userData = join(this.home, 'user-data');
  }

  /** Starts the application without waiting for its window. */
  start({ args = [], env = {}, isNewcomer, program }: LaunchOptions = {}): RunningApplication {
    if (!isNewcomer) this.#answerFirstQuestions();
    const child = spawn(
      program ?? process.execPath,
      [...(program ? [] : [join(ROOT, 'dist', 'main.js')]), `--user-data=${this.userData}`, ...args],
      {
        stdio: ['ignore', 'pipe', 'pipe'],
        env: {
          PATH: process.env.PATH,
          HOME: this.home,
          TMPDIR: this.#temporary,
          TZ: process.env.TZ, // the test and the application need the same time zone
          UV_THREADPOOL_SIZE: '16',
          // No desktop: the application must not use the display or the session bus of this machine.
          DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nonexistent',
          ...env,
        },
      },
    );
    const application = new RunningApplication(child);
    this.#applications.push(application);
    return application;
  }

  /** Starts the application and connects to its window. */
  async open({
    args = [],
    ...options
  }: LaunchOptions = {}): Promise<{ application: RunningApplication; page: Page }> {
    const port = await freePort();
    const application = this.start({ args: [`--remote-debugging-port=${port}`, ...args], ...options });
    return { application, page: await application.attach(port) };
  }

  /** Stores the accepted terms and the last read release notes, so that no dialog opens at the start. */
  #answerFirstQuestions(): void {
    const file = join(this.userData, 'user-preferences.json');
    const answers = { initialSetupCompleted: true, lastSeenVersion: version };
    let stored: object = {};
    try {
      if (existsSync(file)) stored = JSON.parse(readFileSync(file, 'utf8'));
    } catch {
      return; // the test has damaged the preferences on purpose
    }
    if (Object.keys(answers).every((key) => key in stored)) return;
    mkdirSync(this.userData, { recursive: true });
    writeFileSync(file, JSON.stringify({ ...answers, ...stored }));
  }

  async leave(): Promise<void> {
    await Promise.all(this.#applications.map((application) => application.kill()));
    for (const folder of [this.home, this.#temporary]) {
      await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
    }
  }
}

export class RunningApplication {
  output = '';
  readonly exited: Promise<number | null>;
  #browser: Browser | undefined;

  constructor(readonly process: ChildProcess) {
    this.exited = new Promise((resolve) => process.once('exit', resolve));
    const take = (chunk: Buffer) => {
      this.output += chunk.toString();
    };
    process.stdout?.on('data', take);
    process.stderr?.on('data', take);
  }

  /** Waits for the window and returns its page. */
  async attach(port: number): Promise<Page> {
    await this.until(async () => {
      this.#browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
    });
    return this.until(async () => {
      const page = this.#browser
        ?.contexts()
        .flatMap((context) => context.pages())
        .find((candidate) => candidate.url().startsWith('http://vezorivarive.localhost/'));
      if (!page) throw new Error('The window shows no page yet');
      // Without this listener, the test client would answer the browser's question about closing instead of
      // the host.
      page.on('dialog', () => {});
      return page;
    });
  }

  /** Repeats the attempt until it succeeds. Fails at once when the application has ended. */
  async until<Value>(attempt: () => Value | Promise<Value>, timeoutMs = 60_000): Promise<Value> {
    const end = Date.now() + timeoutMs;
    for (;;) {
      try {
        return await attempt();
      } catch (error) {
        if (Date.now() > end || this.process.exitCode !== null) {
          throw new Error(`${String(error)}\nThe application said:\n${this.output}`);
        }
        await new Promise((resolve) => setTimeout(resolve, 50));
      }
    }
  }

  async kill(): Promise<void> {
    await this.#browser?.close().catch(() => {});
    if (this.process.exitCode === null && this.process.signalCode === null) this.process.kill('SIGKILL');
    await this.exited;
  }
}
