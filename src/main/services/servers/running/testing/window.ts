import type { ToPage } from '#shared/types/core/bridge-protocol';
import type { receiveFromPage } from '../../../../channels';
import type { ShellWindow } from '../../../../shell';

/** A test window that records all messages from the host. */
export class WatchingWindow {
  readonly messages: ToPage[] = [];
  readonly window: ShellWindow;
  destroyed = false;
  timesShown = 0;
  #waiting: (() => void)[] = [];
  #lastId = 0;

  /** `receive` is the host's function for messages from the window. */
  constructor(private readonly receive: typeof receiveFromPage) {
    const shown = async () => {
      this.timesShown += 1;
    };
    const isDestroyed = () => this.destroyed;
    this.window = {
      id: 1,
      get destroyed() {
        return isDestroyed();
      },
      post: (message: ToPage) => this.#take(message),
      show: shown,
    } as Partial<ShellWindow> as ShellWindow;
  }

  /** All payloads received on a channel, oldest first. */
  received<Payload>(channel: string): Payload[] {
    return this.messages.flatMap((message) =>
      message.kind === 'event' && message.channel === channel ? [message.args[0] as Payload] : [],
    );
  }

  /** All statuses received for a server, without consecutive duplicates. */
  statuses(serverId: string): string[] {
    return this.received<{ serverId: string; status: string }>('server-status-store-update')
      .filter((update) => update.serverId === serverId)
      .map(({ status }) => status)
      .filter((status, index, all) => status !== all[index - 1]);
  }

  /** Waits until `look` returns a value; checks after each message. */
  async until<Value>(look: () => Value | undefined | false): Promise<Value> {
    for (;;) {
      const value = look();
      if (value) return value;
      await new Promise<void>((resolve) => this.#waiting.push(resolve));
    }
  }

  /** Sends a request as the page would, and returns the answer or the error message. */
  async ask(channel: string, ...args: readonly unknown[]): Promise<unknown> {
    const id = ++this.#lastId;
    await this.receive(this.window, { kind: 'request', id, channel, args });
    const answer = this.messages.findLast((message) => message.kind !== 'event' && message.id === id);
    if (answer?.kind === 'answer') return answer.value;
    return answer?.kind === 'refusal' ? `refused: ${answer.message}` : undefined;
  }

  #take(message: ToPage): void {
    this.messages.push(message);
    for (const look of this.#waiting.splice(0)) look();
  }
}
