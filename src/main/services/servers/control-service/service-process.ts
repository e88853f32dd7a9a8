import type { ChildProcess } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { dirname } from 'node:path';
import { createInterface } from 'node:readline';
import type { WebSocket } from 'ws';
import { abortableSleep } from '#node/cancellation';
import { startProgram } from '#node/processes';
import { openStream } from './mc-server-client';

interface ServicePlan {
  /** The server folder that it will serve. */
  readonly serverDir: string;
  readonly javaPath: string;
  /** The service's program, run by the Node that runs us. */
  readonly script: string;
  /** Where the managed Java runtimes lie. */
  readonly dataDir: string;
  readonly limits?: Partial<ServiceLimits>;
}

export interface ServiceLimits {
  /** From its launch until it listens. */
  readonly readyMs: number;
  /** Between two looks at whether it still answers. */
  readonly pulseMs: number;
  /** So many looks in a row without an answer, and it counts as hung. */
  readonly missedPulses: number;
  /** For a stop: its game saves meanwhile, which the service itself allows five minutes and a little. */
  readonly endMs: number;
}

const LIMITS: ServiceLimits = { readyMs: 30_000, pulseMs: 5000, missedPulses: 6, endMs: 6 * 60_000 };

export interface ServiceExit {
  /** Null when a signal ended it. */
  readonly code: number | null;
  readonly signal: NodeJS.Signals | null;
}

const TOLD_OF_ERRORS = 500;

/** One running control service, from its launch to its end. */
export class ServiceProcess {
  readonly token = randomUUID();
  readonly exited: Promise<ServiceExit>;
  readonly #child: ChildProcess;
  readonly #limits: ServiceLimits;
  #url = '';
  #errors = '';
  #hasExited = false;
  #isEnding = false;

  constructor(private readonly plan: ServicePlan) {
    this.#limits = { ...LIMITS, ...plan.limits };
    this.#child = startProgram(
      process.execPath,
      [
        plan.script,
        ...['--dir', plan.serverDir],
        ...['--port', '0'],
        ...['--java-path', plan.javaPath],
        ...['--data-dir', plan.dataDir],
      ],
      {
        cwd: dirname(plan.script),
        env: {
          // A drive that never answers keeps a thread for good, and there are only four by default.
          UV_THREADPOOL_SIZE: '16',
          ...process.env,
          // Everybody on this machine can read a command line.
          MC_SERVER_TOKEN: this.token,
          // Once we are gone, it launches nothing more.
          MC_SERVER_HOST_PID: String(process.pid),
        },
        stdio: ['pipe', 'pipe', 'pipe'],
      },
    );
    this.#child.stdin?.on('error', () => {}); // its end is told below
    this.exited = new Promise((resolve) => {
      const end = (code: number | null, signal: NodeJS.Signals | null) => {
        this.#hasExited = true;
        resolve({ code, signal });
      };
      this.#child.once('exit', end);
      this.#child.once('error', (error) => {
        console.error('[mcServerManager] process error:', error.message);
        this.#errors = error.message;
        if (this.#child.pid === undefined) end(null, null);
      });
    });
    this.#child.stderr?.setEncoding('utf8').on('data', (text: string) => {
      this.#errors = (this.#errors + text).slice(-TOLD_OF_ERRORS);
      console.error('[mc_server stderr]', text.trim());
    });
  }

  /** Answers once the service listens. One that does not get so far is gone when this fails, or about to be. */
  async untilReady(): Promise<void> {
    this.#url = `http://127.0.0.1:${await this.#readPort()}`;
    this.#watchPulse();
  }

  get url(): string {
    return this.#url;
  }

  get pid(): number | undefined {
    return this.#child.pid;
  }

  /** False as soon as it was told to end: its last connections may break before the system reports its exit. */
  get isAlive(): boolean {
    return !this.#hasExited && !this.#isEnding && !this.#child.killed;
  }

  /** Asks it to end, which lets a running game save first. Answers when it has. */
  async end(): Promise<void> {
    if (this.#hasExited) return;
    this.#isEnding = true;
    const timer = setTimeout(() => this.#kill(), this.#limits.endMs);
    // Windows knows no polite signal: there, a service ends when its input does.
    if (process.platform === 'win32') this.#child.stdin?.end();
    else this.#child.kill('SIGTERM');
    await this.exited;
    clearTimeout(timer);
  }

  #kill(): void {
    this.#child.kill('SIGKILL');
  }

  /** The system chose the port, so that nobody else can take it first. */
  async #readPort(): Promise<number> {
    const { stdout } = this.#child;
    if (!stdout) throw new Error('A control service without an output');
    const lines = createInterface(stdout);
    const closed = new Promise((resolve) => this.#child.once('close', resolve));
    const said = () => `\nstderr: ${this.#errors}`;
    let timer: NodeJS.Timeout | undefined;
    try {
      return await new Promise<number>((resolve, reject) => {
        lines.on('line', (line) => {
          const port = portIn(line);
          if (port) resolve(port);
        });
        timer = setTimeout(() => {
          this.#kill();
          reject(new Error(`mc_server startup timeout.${said()}`));
        }, this.#limits.readyMs);
        void this.exited.then(async ({ code }) => {
          await Promise.race([closed, abortableSleep(500)]); // its last words may come after its end
          reject(new Error(`mc_server exited (code ${code}) before ready.${said()}`));
        });
      });
    } finally {
      clearTimeout(timer);
      lines.close();
      stdout.resume(); // nobody reads the rest, and a full pipe would hold the service up
    }
  }

  /**
   * Ends a service that no longer answers, so that nobody waits for it for ever. Its own stream carries the question:
   * a request would count as work and keep an idle service from ending.
   */
  #watchPulse(): void {
    const { pulseMs, missedPulses } = this.#limits;
    let missed = 0;
    let socket: WebSocket | undefined;
    let closeStream: (() => void) | undefined;
    const open = () => {
      closeStream = openStream(this, '/performance/stream', {
        onOpen: (opened) => {
          missed = 0;
          socket = opened.on('pong', () => {
            missed = 0;
          });
        },
        onMessage: () => {},
        onClose: () => {
          socket = undefined;
          closeStream = undefined;
        },
      });
    };
    open();
    const timer = setInterval(() => {
      missed += 1;
      if (missed > missedPulses) {
        console.error(
          `[mcServerManager] The control service of ${this.plan.serverDir} no longer answers and is ended`,
        );
        this.#kill();
      } else if (socket) socket.ping();
      else if (!closeStream) open();
    }, pulseMs).unref();
    void this.exited.then(() => {
      clearInterval(timer);
      closeStream?.();
    });
  }
}

function portIn(line: string): number | undefined {
  if (!/"ready"\s*:\s*true/.test(line)) return undefined;
  return Number(/"port"\s*:\s*(\d+)/.exec(line)?.[1]) || undefined;
}
