import { readPlayerEvent } from '#shared/rules/player-lines';

/** Who is online, learned from the lines in which the server tells who comes and goes. */
export class OnlinePlayers {
  readonly #names = new Set<string>();

  /** In the order in which they came. */
  get names(): string[] {
    return [...this.#names];
  }

  clear(): void {
    this.#names.clear();
  }

  track(line: string): void {
    const event = readPlayerEvent(line);
    if (event?.kind === 'joined') this.#names.add(event.name);
    else if (event) this.#names.delete(event.name);
  }
}
