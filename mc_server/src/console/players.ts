import type { PlayerEvent } from '#shared/rules/player-lines';

/** The online players, according to the console. */
export class OnlinePlayers {
  #names = new Set<string>();

  /** In the order in which the players joined. */
  get names(): string[] {
    return [...this.#names];
  }

  /** Replaces the players by a complete list. */
  replace(names: readonly string[]): void {
    this.#names = new Set(names);
  }

  /** Returns whether the players have changed. */
  apply({ kind, name }: PlayerEvent): boolean {
    if (kind === 'left') return this.#names.delete(name);
    if (this.#names.has(name)) return false;
    this.#names.add(name);
    return true;
  }
}
