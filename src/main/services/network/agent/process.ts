import type { ChildProcess } from 'node:child_process';
import { EventEmitter, once } from 'node:events';
import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { stripVTControlCharacters } from 'node:util';
import { AbortError, throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { endGroup, startProgram } from '#node/processes';
import { analyticsService } from '../../app/analytics';
import { redactText } from '../../app/redaction';
import { killOrphanedPlayitProcesses } from '../../servers/control-service';
import { isTransientPlayitNetworkError } from '../tunnel-service';
import { AgentLog, followLog } from './log';
import { prepareAgentProgram } from './program';

/** An agent that cannot connect complains or ends within 10 seconds: one that does neither has connected. */
const SILENCE_MS = 12_000;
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
  /** It has ended, or is about to because we want it so. */
  isOver: boolean;
  isConnected: boolean;
  /** Ends the wait for a complaint. */
  silence?: NodeJS.Timeout;
  /** What it complained of last, unless that passes by itself. */
  complaint?: string;
  /** The network lets nothing of it through. */
  isBlocked: boolean;
  /** Why it ended. */
  end?: Error;
}

interface Listener {
  readonly onConnected: () => void;
  /** An agent that was connected has ended by itself. */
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
  /** Tells those who wait for an agent that it has connected or ended. */
  readonly #changes = new EventEmitter().setMaxListeners(0);

  constructor(
    private readonly userDataDir: string,
    private readonly listener: Listener,
    private readonly silenceMs = SILENCE_MS,
  ) {}

  get isAlive(): boolean {
    return this.#running !== undefined && !this.#running.isOver;
  }

  /** Players can come in through it. */
  get isConnected(): boolean {
    return this.isAlive && this.#running?.isConnected === true;
  }

  get pid(): number | undefined {
    return this.isAlive ? this.#running?.child.pid : undefined;
  }

  /** Milliseconds since 1970; nothing while no agent runs. */
  get startedAt(): number | undefined {
    return this.isAlive ? this.#running?.startedAt : undefined;
  }

  /** Resolves once an agent is connected. Fails with the reason when it ends before. */
  async start(signal?: AbortSignal): Promise<void> {
    const running = this.isAlive && this.#running ? this.#running : await this.#launch(signal);
    while (!running.isConnected) {
      if (running.end) throw running.end;
      await once(this.#changes, 'change', { signal });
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
    const log = followLog(this.#place('playit.log'), (line) => this.#hearLogged(running, line));
    child.stdout?.on('data', (said) => this.#note('[Playit]', String(said)));
    child.stderr?.on('data', (said) => this.#hearComplaint(running, String(said)));
    child.once('error', (error) => {
      running.complaint = messageOf(error);
      this.lastError = running.complaint;
      this.#note('[Playit Process Error]', running.complaint);
      running.isOver = true;
      this.#noteEnd(running);
    });
    child.once('exit', (code, exitSignal) => {
      const wasWanted = running.isOver;
      running.isOver = true;
      this.#noteExit(code, exitSignal);
      if (!wasWanted && running.isConnected) this.listener.onEnd(Date.now() - running.startedAt);
    });
    // What it said last may arrive after its end.
    child.once('close', () => void log.end().then(() => this.#noteEnd(running)));
    this.#awaitSilence(running);
    return running;
  }

  /** Without a word it has connected. */
  #awaitSilence(running: Running): void {
    clearTimeout(running.silence);
    running.silence = setTimeout(() => this.#noteConnected(running), this.silenceMs).unref();
  }

  #noteConnected(running: Running): void {
    clearTimeout(running.silence);
    if (running.isOver || running.isConnected) return;
    running.isConnected = true;
    void analyticsService.track('playit_spawn_success', { platform: process.platform });
    this.#changes.emit('change');
    this.listener.onConnected();
  }

  #noteTrouble(running: Running): void {
    running.isConnected = false;
    this.#awaitSilence(running);
    this.listener.onNetworkTrouble();
  }

  #noteEnd(running: Running): void {
    if (running.end) return;
    clearTimeout(running.silence);
    const { complaint = 'Playit process exited immediately after spawn', child } = running;
    running.end = running.isBlocked ? new FailureError('tunnelConnectionBlocked') : new Error(complaint);
    if (!running.isConnected) {
      this.lastError = complaint;
      void analyticsService.track('playit_spawn_failed', {
        platform: process.platform,
        error: redactText(complaint),
        exit_code: child.exitCode,
        signal: child.signalCode,
      });
    }
    this.#changes.emit('change');
  }

  /** Resolves when no agent runs any more. Never fails. */
  async stop(): Promise<void> {
    const running = this.#running;
    if (running && !running.isOver) {
      running.isOver = true;
      running.end = new AbortError();
      clearTimeout(running.silence);
      this.#changes.emit('change');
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
    this.#running = { child, startedAt: Date.now(), isOver: false, isConnected: false, isBlocked: false };
    return this.#running;
  }

  #note(who: string, said: string): void {
    const text = stripVTControlCharacters(said).trim();
    if (text) this.log.add(`${who} ${text}`);
  }

  #hearComplaint(running: Running, said: string): void {
    const text = stripVTControlCharacters(said).trim();
    if (!text) return;
    if (isTransientPlayitNetworkError(text)) {
      this.#noteTrouble(running);
      return;
    }
    running.complaint = text;
    running.isBlocked ||= BLOCKED.test(text);
    this.lastError = text;
    console.error('[PLAYIT STDERR]', redactText(text));
    this.#note('[Playit Error]', text);
  }

  /** With a log file of its own, the agent says nearly everything there. */
  #hearLogged(running: Running, coloured: string): void {
    const line = stripVTControlCharacters(coloured);
    const isError = /\bERROR\b/.test(line);
    if ((isError || /\bWARN\b/.test(line)) && isTransientPlayitNetworkError(line)) this.#noteTrouble(running);
    else if (isError) this.lastError = line;
    else if (CONNECTED.test(line)) this.#noteConnected(running);
    running.isBlocked ||= BLOCKED.test(line);
    this.#note('[Playit]', line);
  }

  #noteExit(code: number | null, signal: string | null): void {
    this.lastExit = { code, signal, at: Date.now() };
    if (code) this.lastError = `Playit exited with code ${code}`;
    this.#note('[Playit Process Exited]', `Code: ${code}, Signal: ${signal}`);
  }
}
