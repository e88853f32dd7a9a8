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
    const said = readPlayerCount(line);
    if (said) {
      if (said.count === 0 || said.names !== '') return this.#whole(said, said.names);
      this.#awaited = said; // the names follow on the next line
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
export async function refreshOnlinePlayers(hasPlugins: boolean): Promise<OnlinePlayersAnswer> {
  const answer = await askGame(hasPlugins ? 'minecraft:list' : 'list');
  // Keeps the known players if the answer has a count but no readable names.
  if (answer.success && (answer.players.length > 0 || answer.count === 0)) setOnlinePlayers(answer.players);
  return answer;
}

function askGame(command: string): Promise<OnlinePlayersAnswer> {
  return new Promise((resolve) => {
    const list = new ListAnswer();
    const finish = (answer: OnlinePlayersAnswer) => {
      clearTimeout(timer);
      stopListening();
      resolve(answer);
    };
    const stopListening = onLine((line) => {
      const answer = list.take(line);
      if (answer) finish(answer);
    });
    const timer = setTimeout(
      () => finish({ success: false, error: 'Timed out waiting for command output' }),
      ANSWER_MS,
    );
    try {
      sendToGame(command);
    } catch (error) {
      finish({ success: false, error: messageOf(error) });
    }
  });
}
