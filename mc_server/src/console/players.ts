import type { PlayerEvent } from '#shared/rules/player-lines';

/** The time in which a game finishes a login. No player can return as fast. */
const LOGIN_MS = 1000;

/** The online players, according to the console. */
export class OnlinePlayers {
  #names = new Set<string>();
  /** Whether the game reports connections. Its messages then add nothing, and can contain other names. */
  #hasConnections = false;
  /** The last player who was disconnected before the end of the login. */
  #refused = { name: '', at: 0 };

  /** In the order in which the players joined. */
  get names(): string[] {
    return [...this.#names];
  }

  clear(): void {
    this.#names.clear();
    this.#hasConnections = false;
  }

  /** Replaces the players by a complete list, in which teams and plugins can have changed the names. */
  replace(names: readonly string[]): void {
    if (this.#hasConnections && names.length === this.#names.size) return;
    this.#names = new Set(names);
  }

  /** Returns whether the players have changed. */
  apply({ kind, name, isMessage }: PlayerEvent): boolean {
    if (isMessage && this.#hasConnections) return false;
    if (kind === 'left') {
      const wasOnline = this.#names.delete(name);
      if (!wasOnline) this.#refused = { name, at: Date.now() };
      return wasOnline;
    }
    if (this.#refused.name === name && Date.now() - this.#refused.at < LOGIN_MS) return false;
    if (!isMessage && !this.#hasConnections) {
      this.#names.clear(); // some games print the message first
      this.#hasConnections = true;
    }
    if (this.#names.has(name)) return false;
    this.#names.add(name);
    return true;
  }
}
