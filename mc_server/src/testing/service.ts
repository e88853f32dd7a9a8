import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { onTestFinished, vi } from 'vitest';
import { WebSocket } from 'ws';
import type { ConsoleLineEvent, OnlinePlayersEvent, ServerStatusEvent } from '#shared/types/control/console';
import { buildService } from './program';

const TOKEN = 'a token for tests';

let program: Promise<string> | undefined;

// On a busy machine, starting Java alone may take many seconds.
vi.setConfig({ testTimeout: 120_000, hookTimeout: 120_000 });

export interface Answer {
  readonly status: number;
  // biome-ignore lint/suspicious/noExplicitAny: tests compare it with what they expect
  readonly body: any;
}

type ConsoleMessage = ConsoleLineEvent | ServerStatusEvent | OnlinePlayersEvent;

/** Records the console from the moment of its opening. */
export class ConsoleWatch {
  readonly messages: ConsoleMessage[] = [];

  #waiting: (() => void)[] = [];

  private constructor(readonly socket: WebSocket) {
    const wake = () => {
      for (const resume of this.#waiting.splice(0)) resume();
    };
    socket.on('message', (data) => {
      this.messages.push(JSON.parse(String(data)));
      wake();
    });
    socket.on('close', wake);
  }

  static async open(url: string, headers: Readonly<Record<string, string>>): Promise<ConsoleWatch> {
    const watch = new ConsoleWatch(new WebSocket(url, { headers }));
    await once(watch.socket, 'open');
    return watch;
  }

  get lines(): string[] {
    return this.messages.flatMap((message) => (message.type === 'console' ? [message.line] : []));
  }

  get statuses(): string[] {
    return this.messages.flatMap((message) => (message.type === 'server_status' ? [message.status] : []));
  }

  /** The online players after each change. */
  get players(): (readonly string[])[] {
    return this.messages.flatMap((message) => (message.type === 'players' ? [message.players] : []));
  }

  /** Resolves at the next message. Throws once the console has closed. */
  async change(): Promise<void> {
    if (this.socket.readyState !== WebSocket.OPEN) throw new Error('The console has ended');
    return new Promise((resolve) => this.#waiting.push(resolve));
  }

  /** Returns the first message that matches, including earlier ones. */
  async until(sign: RegExp | ServerStatusEvent['status']): Promise<ConsoleMessage> {
    const fits = (message: ConsoleMessage) =>
      message.type === 'console'
        ? sign instanceof RegExp && sign.test(message.line)
        : message.type === 'server_status' && message.status === sign;
    for (let seen = 0; ; ) {
      for (; seen < this.messages.length; seen++) {
        const message = this.messages[seen];
        if (message && fits(message)) return message;
      }
      if (this.socket.readyState !== WebSocket.OPEN) throw new Error(`The console ended before ${sign}`);
      await this.change();
    }
  }

  close(): void {
    this.socket.close();
  }
}

/** A running control service. */
export class TestService {
  output = '';

  private constructor(
    readonly process: ChildProcess,
    public url = '',
  ) {
    const take = (chunk: Buffer) => {
      this.output += chunk;
    };
    process.stdout?.on('data', take);
    process.stderr?.on('data', take);
  }

  /** `env` and `args` are added to the usual ones. */
  static async start(
    folder: string,
    { env = {}, args = [] }: { readonly env?: NodeJS.ProcessEnv; readonly args?: readonly string[] } = {},
  ): Promise<TestService> {
    program ??= buildService();
    // The service uses the first occurrence of an argument.
    const child = spawn(process.execPath, [await program, ...args, '--dir', folder], {
      env: { ...process.env, MC_SERVER_TOKEN: TOKEN, MC_SERVER_DATA_DIR: `${folder}-data`, ...env },
    });
    const service = new TestService(child);
    let hasEnded = false;
    const closed = once(child, 'close').then(() => {
      hasEnded = true;
    });
    while (!/"ready":true,"port":\d+/.test(service.output)) {
      if (hasEnded) throw new Error(`The service ended: ${service.output}`);
      await Promise.race([once(child.stdout, 'data'), closed]);
    }
    service.url = `http://127.0.0.1:${/"port":(\d+)/.exec(service.output)?.[1]}`;
    return service;
  }

  /** Starts a service that ends together with the current test and its game. */
  static async startForTest(folder: string): Promise<TestService> {
    const service = await TestService.start(folder);
    onTestFinished(async () => void (await service.end()));
    return service;
  }

  get headers(): Readonly<Record<string, string>> {
    return { authorization: `Bearer ${TOKEN}` };
  }

  async request(method: string, path: string, body?: unknown): Promise<Answer> {
    const answer = await fetch(this.url + path, {
      method,
      headers: { ...this.headers, ...(method !== 'GET' && { 'content-type': 'application/json' }) },
      body: body === undefined ? undefined : JSON.stringify(body),
    });
    return { status: answer.status, body: await answer.json() };
  }

  get = (path: string) => this.request('GET', path);
  post = (path: string, body?: unknown) => this.request('POST', path, body);

  /** Starts with the buffered entries, as for every subscriber. */
  watch(): Promise<ConsoleWatch> {
    return ConsoleWatch.open(`${this.url.replace('http', 'ws')}/console/stream`, this.headers);
  }

  /** Ends the service and returns its exit code. Unless it is killed, the service first lets its game save. */
  async end(signal: NodeJS.Signals = 'SIGTERM'): Promise<number | null> {
    const { process } = this;
    if (process.exitCode === null && process.signalCode === null) {
      process.kill(signal);
      await once(process, 'exit');
    }
    return process.exitCode;
  }
}
