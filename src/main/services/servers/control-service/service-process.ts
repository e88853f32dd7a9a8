import type { ChildProcess } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { dirname } from 'node:path';
import { createInterface } from 'node:readline';
import type { WebSocket } from 'ws';
import { abortableSleep } from '#node/cancellation';
import { startProgram } from '#node/processes';
import { openStream } from './mc-server-client';

interface ServicePlan {
  readonly serverDir: string;
  readonly javaPath: string;
  /** The program file of the service, which runs with the Node.js of the host. */
  readonly script: string;
  /** The folder with the managed Java runtimes. */
  readonly dataDir: string;
  readonly limits?: Partial<ServiceLimits>;
}

export interface ServiceLimits {
  /** The time limit from launch until the service listens. */
  readonly readyMs: number;
  /** The interval between health checks. */
  readonly pulseMs: number;
  /** The number of consecutive missed checks after which the service counts as hung. */
  readonly missedPulses: number;
  /** The time limit for a stop, longer than the five minutes that the service gives the game to save. */
  readonly endMs: number;
}

const LIMITS: ServiceLimits = { readyMs: 30_000, pulseMs: 5000, missedPulses: 6, endMs: 6 * 60_000 };

export interface ServiceExit {
  /** Null if the process was ended by a signal. */
  readonly code: number | null;
  readonly signal: NodeJS.Signals | null;
}

const MAX_ERROR_LENGTH = 500;

/** The process of one control service, which is killed when it no longer answers. */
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
      // A later run of the application recognises its leftover services by these arguments in this order.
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
          // An unresponsive drive blocks threads permanently, and the default is only four.
          UV_THREADPOOL_SIZE: '16',
          ...process.env,
          // An environment variable, because all users of this computer can read command lines.
          MC_SERVER_TOKEN: this.token,
          // The service refuses to launch games after the host has ended.
          MC_SERVER_HOST_PID: String(process.pid),
        },
        stdio: ['pipe', 'pipe', 'pipe'],
      },
    );
    this.#child.stdin?.on('error', () => {}); // the exit event below reports the end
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
      this.#errors = (this.#errors + text).slice(-MAX_ERROR_LENGTH);
      console.error('[mc_server stderr]', text.trim());
    });
  }

  /** Resolves when the service listens. If this throws, the process has ended or is being ended. */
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

  /** False as soon as the service was told to stop, because its connections may close before the exit is reported. */
  get isAlive(): boolean {
    return !this.#hasExited && !this.#isEnding && !this.#child.killed;
  }

  /** Stops the service, after a running game has saved. Resolves when the process has ended. */
  async end(): Promise<void> {
    if (this.#hasExited) return;
    this.#isEnding = true;
    const timer = setTimeout(() => this.#kill(), this.#limits.endMs);
    // Windows has no signal for a graceful stop, so closing the input stops the service.
    if (process.platform === 'win32') this.#child.stdin?.end();
    else this.#child.kill('SIGTERM');
    await this.exited;
    clearTimeout(timer);
  }

  #kill(): void {
    this.#child.kill('SIGKILL');
  }

  /** Reads the port from the service's output. The operating system chooses it, so that it is always free. */
  async #readPort(): Promise<number> {
    const { stdout } = this.#child;
    if (!stdout) throw new Error('The control service has no output stream');
    const lines = createInterface(stdout);
    const closed = new Promise((resolve) => this.#child.once('close', resolve));
    const errorOutput = () => `\nstderr: ${this.#errors}`;
    let timer: NodeJS.Timeout | undefined;
    try {
      return await new Promise<number>((resolve, reject) => {
        lines.on('line', (line) => {
          const port = portIn(line);
          if (port) resolve(port);
        });
        timer = setTimeout(() => {
          this.#kill();
          reject(new Error(`mc_server startup timeout.${errorOutput()}`));
        }, this.#limits.readyMs);
        void this.exited.then(async ({ code }) => {
          await Promise.race([closed, abortableSleep(500)]); // the last output may arrive after the exit
          reject(new Error(`mc_server exited (code ${code}) before ready.${errorOutput()}`));
        });
      });
    } finally {
      clearTimeout(timer);
      lines.close();
      stdout.resume(); // discards the rest, because a full pipe would block the service
    }
  }

  /**
   * Kills a service that no longer responds, so that callers do not wait forever. Uses a stream for the check, because
   * a request would keep an idle service from ending.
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
