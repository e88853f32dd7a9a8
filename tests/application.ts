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

/** Tests and benchmarks run in the project's folder, wherever their own code was built to. */
const ROOT = process.cwd();

/** The home names its process: one that was killed could not clear up behind itself. */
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
  /** Has never used the application: it asks its first questions. */
  readonly isNewcomer?: boolean;
  /** What an installed package starts by. */
  readonly program?: string;
}

/**
 * The real application, as `npm start` runs it, for one user of its own. Its home lies below `dist`, and it has a
 * folder for temporary files of its own: no server may be inside that, and the checkout may be in the system's.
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

  /** Starts the application and returns at once. */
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
          TZ: process.env.TZ, // a test and its application agree on the time of day
          UV_THREADPOOL_SIZE: '16',
          // No desktop: neither a display nor a session bus of the machine the test runs on.
          DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nonexistent',
          ...env,
        },
      },
    );
    const application = new RunningApplication(child);
    this.#applications.push(application);
    return application;
  }

  /** Starts the application and attaches to its window. */
  async open({
    args = [],
    ...options
  }: LaunchOptions = {}): Promise<{ application: RunningApplication; page: Page }> {
    const port = await freePort();
    const application = this.start({ args: [`--remote-debugging-port=${port}`, ...args], ...options });
    return { application, page: await application.attach(port) };
  }

  /** Has agreed to the terms and read the news of this version, as most users at most starts. */
  #answerFirstQuestions(): void {
    const file = join(this.userData, 'user-preferences.json');
    const answers = { initialSetupCompleted: true, lastSeenVersion: version };
    let stored: object = {};
    try {
      if (existsSync(file)) stored = JSON.parse(readFileSync(file, 'utf8'));
    } catch {
      return; // damaged on purpose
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

  /** Waits for the window and answers its page. */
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
      // Without a listener, the test client would answer the browser's question about closing in the host's place.
      page.on('dialog', () => {});
      return page;
    });
  }

  /** Tries again until it works; a process that has ended will not get there. */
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
