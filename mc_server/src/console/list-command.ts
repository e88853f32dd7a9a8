import { messageOf } from '#node/errors';
import { normalizeLogLine } from '#shared/rules/console-line';
import { type PlayerCount, parsePlayerNamesFromList, readPlayerCount } from '#shared/rules/player-lines';
import type { OnlinePlayersAnswer } from '#shared/types/contract/servers/live';
import { onLine, sendToGame, setOnlinePlayers } from './stream';

const ANSWER_MS = 6000;

/** Parses the answer to the "list" command, which may have two lines. */
export class ListAnswer {
  #awaited: PlayerCount | undefined;

  take(line: string): OnlinePlayersAnswer | undefined {
    const playerCount = readPlayerCount(line);
    if (playerCount) {
      if (playerCount.count === 0 || playerCount.names !== '')
        return this.#whole(playerCount, playerCount.names);
      this.#awaited = playerCount; // the names follow on the next line
      return undefined;
    }
    if (!this.#awaited) return undefined;
    const text = normalizeLogLine(line);
    if (/^(?:Unknown command|Usage:|Error:)/.test(text)) {
      return { success: false, error: 'Invalid command response' };
    }
    // Ignores unrelated lines in between.
    return parsePlayerNamesFromList(text).length > 0 ? this.#whole(this.#awaited, text) : undefined;
  }

  #whole({ count, max }: PlayerCount, names: string): OnlinePlayersAnswer {
    return { success: true, players: parsePlayerNamesFromList(names).slice(0, count), count, max };
  }
}

/** Asks the game for the online players. `hasPlugins`: plugins may replace the command "list". */
export function refreshOnlinePlayers(hasPlugins: boolean): Promise<OnlinePlayersAnswer> {
  return new Promise((resolve) => {
    const list = new ListAnswer();
    const finish = (answer: OnlinePlayersAnswer) => {
      clearTimeout(timer);
      stopListening();
      resolve(answer);
    };
    const stopListening = onLine((line) => {
      const answer = list.take(line);
      if (!answer) return;
      // Replaces the players now, because the next lines may report newer joins and leaves.
      // Keeps the known players if some names are not readable.
      if (answer.success && answer.players.length === answer.count) setOnlinePlayers(answer.players);
      finish(answer);
    });
    const timer = setTimeout(
      () => finish({ success: false, error: 'Timed out waiting for command output' }),
      ANSWER_MS,
    );
    try {
      sendToGame(hasPlugins ? 'minecraft:list' : 'list');
    } catch (error) {
      finish({ success: false, error: messageOf(error) });
    }
  });
}
