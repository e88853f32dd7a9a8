import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { messageOf } from '#node/errors';
import { knownFailureOf } from '#node/failure';

// biome-ignore lint/suspicious/noExplicitAny: each command has its own arguments
type Commands = Readonly<Record<string, (...args: any) => unknown>>;

interface Message {
  readonly command?: number;
  readonly answer?: unknown;
  readonly failure?: string;
  readonly code?: string;
}

/** Why a command failed. `code` is the code of a failure that the user would see. */
export class Refusal extends Error {
  constructor(
    message: string,
    readonly code?: string,
  ) {
    super(message);
  }
}

/** A program in its own process that answers commands, and that a test can kill at any moment. */
export class CommandedProgram<Known extends Commands> {
  output = '';
  #process: ChildProcess | undefined;
  #last = 0;

  /** `hear` is called with the messages that are no answers. */
  constructor(private readonly hear: (message: object) => void = () => {}) {}

  get isUp(): boolean {
    return this.#process?.connected === true;
  }

  async start(program: string, ...args: readonly string[]): Promise<void> {
    const child = fork(program, args, { silent: true });
    this.#process = child;
    for (const stream of [child.stdout, child.stderr]) {
      stream?.on('data', (text) => {
        this.output = (this.output + text).slice(-20_000);
      });
    }
    child.on('message', (message: Message) => {
      if (message.command === undefined) this.hear(message);
    });
    await once(child, 'message');
  }

  async run<Name extends keyof Known & string>(
    name: Name,
    ...args: Parameters<Known[Name]>
  ): Promise<Awaited<ReturnType<Known[Name]>>> {
    const child = this.#process;
    const command = ++this.#last;
    const answer = await new Promise((resolve, reject) => {
      const ended = () => reject(new Refusal('The process was killed'));
      if (!child?.connected) return ended();
      const hear = (message: Message) => {
        if (message.command !== command) return;
        child.off('message', hear).off('exit', ended);
        if (message.failure === undefined) resolve(message.answer);
        else reject(new Refusal(message.failure, message.code));
      };
      child.on('message', hear).once('exit', ended);
      child.send({ command, name, args });
    });
    return answer as Awaited<ReturnType<Known[Name]>>;
  }

  /** Ends the program at once, like a power failure. */
  async kill(): Promise<void> {
    const child = this.#process;
    if (!child || child.exitCode !== null || child.signalCode !== null) return;
    child.kill('SIGKILL');
    await once(child, 'exit');
  }
}

/** Sends a message that is no answer to the test. */
export const tellTest = (message: object) => void process.send?.(message);

/** Answers the commands of the test, and ends with it. */
export function answerCommands(commands: Commands): void {
  process.on(
    'message',
    async ({ command, name, args }: { command: number; name: string; args: readonly unknown[] }) => {
      try {
        tellTest({ command, answer: (await commands[name]?.(...args)) ?? null });
      } catch (error) {
        const failure =
          messageOf(error) || JSON.stringify([error, Object(error).stack, Object(error).errors]);
        tellTest({ command, failure, code: knownFailureOf(error)?.code });
      }
    },
  );
  process.on('disconnect', () => process.exit());
  tellTest({ isReady: true });
}
