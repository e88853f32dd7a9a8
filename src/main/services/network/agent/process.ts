import type { ChildProcess } from 'node:child_process';
import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { abortableSleep, throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { endGroup, startProgram } from '#node/processes';
import { analyticsService } from '../../app/analytics';
import { redactText } from '../../app/redaction';
import { killOrphanedPlayitProcesses } from '../../servers/control-service';
import { isTransientPlayitNetworkError } from '../tunnel-service';
import { AgentLog, followLog } from './log';
import { prepareAgentProgram } from './program';

/** An agent that cannot work ends at once. */
const PROBATION_MS = 500;
const GRACE_MS = 1500;

const onWindows = process.platform === 'win32';
const PLAIN_OUTPUT = { FORCE_COLOR: '0', TERM: 'dumb', CLICOLOR: '0', NO_COLOR: '1' };

export interface AgentExit {
  readonly code: number | null;
  readonly signal: string | null;
  /** Milliseconds since 1970. */
  readonly at: number;
}

interface Running {
  readonly child: ChildProcess;
  readonly startedAt: number;
  /** It has ended, or is about to because we want it so. */
  isOver: boolean;
}

interface Listener {
  /** The agent has ended by itself. */
  readonly onEnd: (livedMs: number) => void;
  /** The agent tells of network trouble that passes. */
  readonly onNetworkTrouble: () => void;
}

/** Runs the program that keeps this computer connected with the tunnel service. */
export class AgentProcess {
  readonly log = new AgentLog();
  lastError: string | null = null;
  lastExit: AgentExit | null = null;
  #running: Running | undefined;

  constructor(
    private readonly userDataDir: string,
    private readonly listener: Listener,
  ) {}

  get isAlive(): boolean {
    return this.#running !== undefined && !this.#running.isOver;
  }

  get pid(): number | undefined {
    return this.isAlive ? this.#running?.child.pid : undefined;
  }

  /** Milliseconds since 1970; nothing while no agent runs. */
  get startedAt(): number | undefined {
    return this.isAlive ? this.#running?.startedAt : undefined;
  }

  /** Resolves once an agent runs. Fails with what it said when it ends at once. */
  async start(signal?: AbortSignal): Promise<void> {
    if (this.isAlive) return;
    await mkdir(this.userDataDir, { recursive: true });
    const program = await prepareAgentProgram();
    await killOrphanedPlayitProcesses(this.userDataDir);
    await this.#removeSocket();
    throwIfAborted(signal);

    const running = this.#spawn(program);
    let complaint = '';
    const stopFollowing = followLog(this.#place('playit.log'), (line) => this.#hearLogged(line));
    running.child.stdout?.on('data', (said) => this.#note('[Playit]', String(said)));
    running.child.stderr?.on('data', (said) => {
      complaint = this.#hearComplaint(String(said)) ?? complaint;
    });
    const ended = new Promise<void>((resolve) => {
      running.child.once('error', (error) => {
        complaint = messageOf(error);
        this.lastError = complaint;
        this.#note('[Playit Process Error]', complaint);
        running.isOver = true;
        stopFollowing();
        resolve();
      });
      running.child.once('exit', (code, exitSignal) => {
        stopFollowing();
        const wasWanted = running.isOver;
        running.isOver = true;
        this.#noteExit(code, exitSignal);
        const livedMs = Date.now() - running.startedAt;
        if (!wasWanted && livedMs >= PROBATION_MS) this.listener.onEnd(livedMs);
      });
      // What it said last may arrive after its end.
      running.child.once('close', () => resolve());
    });

    await Promise.race([ended, abortableSleep(PROBATION_MS)]);
    if (!running.isOver) {
      void analyticsService.track('playit_spawn_success', { platform: process.platform });
      return;
    }
    throwIfAborted(signal);
    this.lastError = complaint || 'Playit process exited immediately after spawn';
    void analyticsService.track('playit_spawn_failed', {
      platform: process.platform,
      error: redactText(this.lastError),
      exit_code: running.child.exitCode,
      signal: running.child.signalCode,
    });
    throw new Error(this.lastError);
  }

  /** Resolves when no agent runs any more. Never fails. */
  async stop(): Promise<void> {
    const running = this.#running;
    if (running && !running.isOver) {
      running.isOver = true;
      await endGroup(running.child, { graceMs: GRACE_MS }).catch((error) =>
        console.error('[Playit] The agent does not end:', messageOf(error)),
      );
    }
    await this.#removeSocket();
  }

  #place(name: string): string {
    return join(this.userDataDir, name);
  }

  get #socket(): string {
    return onWindows ? '\\\\.\\pipe\\playitd-vezorivarive' : this.#place('playitd.sock');
  }

  async #removeSocket(): Promise<void> {
    if (!onWindows) await rm(this.#socket, { force: true }).catch(() => {});
  }

  #spawn(program: string): Running {
    const args = [
      ...['--secret-path', this.#place('playit_agent_key')],
      ...['--socket-path', this.#socket],
      ...['--log-path', this.#place('playit.log')],
    ];
    const child = startProgram(program, args, {
      cwd: this.userDataDir,
      env: { ...process.env, ...PLAIN_OUTPUT },
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    this.#running = { child, startedAt: Date.now(), isOver: false };
    return this.#running;
  }

  #note(who: string, said: string): void {
    const text = said.trim();
    if (text) this.log.add(`${who} ${text}`);
  }

  /** Returns what went wrong, unless that passes by itself. */
  #hearComplaint(said: string): string | undefined {
    const text = said.trim();
    if (!text) return undefined;
    if (isTransientPlayitNetworkError(text)) {
      this.listener.onNetworkTrouble();
      return undefined;
    }
    this.lastError = text;
    console.error('[PLAYIT STDERR]', redactText(text));
    this.#note('[Playit Error]', text);
    return text;
  }

  /** With a log file of its own, the agent says nearly everything there. */
  #hearLogged(line: string): void {
    const isComplaint = /\b(?:WARN|ERROR)\b/.test(line);
    if (isComplaint && isTransientPlayitNetworkError(line)) this.listener.onNetworkTrouble();
    else if (/\bERROR\b/.test(line)) this.lastError = line;
    this.#note('[Playit]', line);
  }

  #noteExit(code: number | null, signal: string | null): void {
    this.lastExit = { code, signal, at: Date.now() };
    if (code) this.lastError = `Playit exited with code ${code}`;
    this.#note('[Playit Process Exited]', `Code: ${code}, Signal: ${signal}`);
  }
}
