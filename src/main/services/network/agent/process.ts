import type { ChildProcess } from 'node:child_process';
import { EventEmitter, once } from 'node:events';
import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { stripVTControlCharacters } from 'node:util';
import { AbortError, TimeoutError, throwIfAborted, timeLimit } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { endGroup, startProgram } from '#node/processes';
import { analyticsService } from '../../app/analytics';
import { redactText } from '../../app/redaction';
import { killOrphanedPlayitProcesses } from '../../servers/control-service';
import { isTransientPlayitNetworkError } from '../tunnel-service';
import { AgentLog, followLog } from './log';
import { prepareAgentProgram } from './program';

/** An agent that cannot connect usually reports an error or ends within 10 seconds. Without either, it is connected. */
const SILENCE_MS = 12_000;
/** An agent that ended later than this was connected before. */
const SLOWEST_FAILURE_MS = 60_000;
const CONNECTED = /\b(?:agent registered|tunnel running)\b/i;
const BLOCKED = /timed out while connecting/i;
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
  /** The process has ended, or is being stopped on purpose. */
  hasEnded: boolean;
  isConnected: boolean;
  /** After this time without an error, the agent counts as connected. */
  silenceTimer?: NodeJS.Timeout;
  /** The last error that the agent reported, other than passing network trouble. */
  errorText?: string;
  /** The network blocks the agent's connection. */
  isBlocked: boolean;
  /** Why the process ended. */
  end?: Error;
}

interface Listener {
  readonly onConnected: () => void;
  /** The agent has ended by itself while no `start` was waiting for it. */
  readonly onEnd: (livedMs: number, reason: Error | undefined) => void;
  /** The agent reports network trouble that may pass. */
  readonly onNetworkTrouble: () => void;
}

/** Runs the program that connects this computer with the tunnel service. */
export class AgentProcess {
  readonly log = new AgentLog();
  lastError: string | null = null;
  lastExit: AgentExit | null = null;
  #running: Running | undefined;
  #waitingStarts = 0;
  /** Emits 'change' when an agent has connected or ended. */
  readonly #changes = new EventEmitter().setMaxListeners(0);

  constructor(
    private readonly userDataDir: string,
    private readonly listener: Listener,
    private silenceMs = SILENCE_MS,
  ) {}

  get isAlive(): boolean {
    return this.#running !== undefined && !this.#running.hasEnded;
  }

  /** Whether players can join through the agent. */
  get isConnected(): boolean {
    return this.isAlive && this.#running?.isConnected === true;
  }

  get pid(): number | undefined {
    return this.isAlive ? this.#running?.child.pid : undefined;
  }

  /** Milliseconds since 1970; undefined while no agent runs. */
  get startedAt(): number | undefined {
    return this.isAlive ? this.#running?.startedAt : undefined;
  }

  /**
   * Resolves when the agent is connected. Throws the reason when the agent ends before that or keeps reporting errors;
   * in the second case it continues to run.
   */
  async start(signal?: AbortSignal): Promise<void> {
    const running = this.isAlive && this.#running ? this.#running : await this.#launch(signal);
    const until = timeLimit(5 * this.silenceMs, signal);
    this.#waitingStarts++;
    try {
      while (!running.isConnected) {
        if (running.end) throw running.end;
        await once(this.#changes, 'change', { signal: until }).catch(() => {
          throwIfAborted(signal);
          throw new TimeoutError(this.lastError ?? 'The agent has not connected yet');
        });
      }
    } finally {
      this.#waitingStarts--;
    }
  }

  async #launch(signal?: AbortSignal): Promise<Running> {
    await mkdir(this.userDataDir, { recursive: true });
    const program = await prepareAgentProgram();
    await killOrphanedPlayitProcesses(this.userDataDir);
    await this.#removeSocket();
    throwIfAborted(signal);

    const running = this.#spawn(program);
    const { child } = running;
    const log = followLog(this.#pathOf('playit.log'), (line) => this.#handleLogLine(running, line));
    child.stdout?.on('data', (output) => this.#addToLog('[Playit]', String(output)));
    child.stderr?.on('data', (output) => this.#handleErrorOutput(running, String(output)));
    child.once('error', (error) => {
      running.errorText = messageOf(error);
      this.lastError = running.errorText;
      this.#addToLog('[Playit Process Error]', running.errorText);
      running.hasEnded = true;
      this.#handleEnd(running);
    });
    child.once('exit', (code, exitSignal) => {
      running.hasEnded = true;
      this.#recordExit(code, exitSignal);
    });
    // The last output, which may name the cause, can arrive after the exit.
    child.once('close', async () => {
      await log.end();
      this.#handleEnd(running);
    });
    this.#startSilenceTimer(running);
    return running;
  }

  /** Counts the agent as connected when it reports no error for a while. */
  #startSilenceTimer(running: Running): void {
    clearTimeout(running.silenceTimer);
    running.silenceTimer = setTimeout(() => this.#markConnected(running), this.silenceMs).unref();
  }

  #markConnected(running: Running): void {
    clearTimeout(running.silenceTimer);
    if (running.hasEnded) return;
    running.isBlocked = false;
    if (running.isConnected) return;
    running.isConnected = true;
    void analyticsService.track('playit_spawn_success', { platform: process.platform });
    this.#changes.emit('change');
    this.listener.onConnected();
  }

  #handleNetworkTrouble(running: Running): void {
    running.isConnected = false;
    this.#startSilenceTimer(running);
    this.listener.onNetworkTrouble();
  }

  #handleEnd(running: Running): void {
    if (running.end) return;
    clearTimeout(running.silenceTimer);
    const livedMs = Date.now() - running.startedAt;
    // The next agent may need as long to notice that the network blocks its connection.
    if (running.isBlocked && livedMs < SLOWEST_FAILURE_MS)
      this.silenceMs = Math.max(this.silenceMs, 2 * livedMs);
    const { errorText = 'Playit process exited immediately after spawn', child } = running;
    running.end = running.isBlocked ? new FailureError('tunnelConnectionBlocked') : new Error(errorText);
    if (!running.isConnected) {
      this.lastError = errorText;
      void analyticsService.track('playit_spawn_failed', {
        platform: process.platform,
        error: redactText(errorText),
        exit_code: child.exitCode,
        signal: child.signalCode,
      });
    }
    this.#changes.emit('change');
    if (this.#waitingStarts === 0 && this.#running === running) this.listener.onEnd(livedMs, running.end);
  }

  /** Stops the agent and waits until it has ended. Never fails. */
  async stop(): Promise<void> {
    const running = this.#running;
    this.#running = undefined;
    if (running && !running.hasEnded) {
      running.hasEnded = true;
      running.end = new AbortError();
      clearTimeout(running.silenceTimer);
      this.#changes.emit('change');
      await endGroup(running.child, { graceMs: GRACE_MS }).catch((error) =>
        console.error('[Playit] Could not stop the agent:', messageOf(error)),
      );
    }
    await this.#removeSocket();
  }

  #pathOf(name: string): string {
    return join(this.userDataDir, name);
  }

  get #socket(): string {
    return onWindows ? '\\\\.\\pipe\\playitd-vezorivarive' : this.#pathOf('playitd.sock');
  }

  async #removeSocket(): Promise<void> {
    if (!onWindows) await rm(this.#socket, { force: true }).catch(() => {});
  }

  #spawn(program: string): Running {
    const args = [
      ...['--secret-path', this.#pathOf('playit_agent_key')],
      ...['--socket-path', this.#socket],
      ...['--log-path', this.#pathOf('playit.log')],
    ];
    const child = startProgram(program, args, {
      cwd: this.userDataDir,
      env: { ...process.env, ...PLAIN_OUTPUT },
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    this.#running = { child, startedAt: Date.now(), hasEnded: false, isConnected: false, isBlocked: false };
    return this.#running;
  }

  #addToLog(who: string, output: string): void {
    const text = stripVTControlCharacters(output).trim();
    if (text) this.log.add(`${who} ${text}`);
  }

  #handleErrorOutput(running: Running, output: string): void {
    const text = stripVTControlCharacters(output).trim();
    if (!text) return;
    if (isTransientPlayitNetworkError(text)) {
      this.#handleNetworkTrouble(running);
      return;
    }
    this.#startSilenceTimer(running);
    running.errorText = text;
    running.isBlocked ||= BLOCKED.test(text);
    this.lastError = text;
    console.error('[PLAYIT STDERR]', redactText(text));
    this.#addToLog('[Playit Error]', text);
  }

  /** When it has a log file, the agent prints nearly everything there. */
  #handleLogLine(running: Running, coloured: string): void {
    const line = stripVTControlCharacters(coloured);
    const isError = /\bERROR\b/.test(line);
    if ((isError || /\bWARN\b/.test(line)) && isTransientPlayitNetworkError(line))
      this.#handleNetworkTrouble(running);
    else if (isError) {
      this.lastError = line;
      this.#startSilenceTimer(running);
    } else if (CONNECTED.test(line)) this.#markConnected(running);
    running.isBlocked ||= BLOCKED.test(line);
    this.#addToLog('[Playit]', line);
  }

  #recordExit(code: number | null, signal: string | null): void {
    this.lastExit = { code, signal, at: Date.now() };
    if (code) this.lastError = `Playit exited with code ${code}`;
    this.#addToLog('[Playit Process Exited]', `Code: ${code}, Signal: ${signal}`);
  }
}
