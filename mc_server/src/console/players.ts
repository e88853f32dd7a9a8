import { readPlayerEvent } from '#shared/rules/player-lines';

/** The online players, according to the join and leave lines of the console. */
export class OnlinePlayers {
  readonly #names = new Set<string>();

  /** In the order in which the players joined. */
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
