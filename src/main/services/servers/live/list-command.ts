import { messageOf } from '#node/errors';
import { normalizeLogLine, physicalLines } from '#shared/rules/console-line';
import { type PlayerCount, parsePlayerNamesFromList, readPlayerCount } from '#shared/rules/player-lines';
import type { OnlinePlayersAnswer } from '#shared/types/contract/servers/live';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle } from '../../../channels';
import { getServerListSnapshot } from '../list';
import { addLogLineListener } from './console-log';
import { replaceOnlinePlayers } from './online-players';
import { recomputeAndBroadcastPlayerData } from './player-data';
import { activeProcesses, sendCommand } from './service-state';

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

/** Updates the online players with the "list" command. */
export async function refreshOnlinePlayersViaListCommand(serverId: string): Promise<OnlinePlayersAnswer> {
  if (!activeProcesses.has(serverId)) return { success: false, error: 'Server is not running' };
  const answer = await askForList(serverId);
  // Keeps the known players if the answer has a count but no readable names.
  if (answer.success && (answer.players.length > 0 || answer.count === 0)) {
    replaceOnlinePlayers(serverId, answer.players);
    void recomputeAndBroadcastPlayerData(serverId);
  }
  return answer;
}

/** Paper plugins may replace "list"; the full name always runs the game's own command. */
const listCommandOf = (serverId: string): string =>
  getServerListSnapshot().some(({ id, serverType }) => id === serverId && serverType === 'paper')
    ? 'minecraft:list'
    : 'list';

function askForList(serverId: string): Promise<OnlinePlayersAnswer> {
  return new Promise((resolve) => {
    const list = new ListAnswer();
    const finish = (answer: OnlinePlayersAnswer) => {
      clearTimeout(timer);
      removeListener();
      resolve(answer);
    };
    const removeListener = addLogLineListener(serverId, (message) => {
      for (const line of physicalLines(message)) {
        const answer = list.take(line);
        if (answer) return finish(answer);
      }
    });
    const timer = setTimeout(
      () => finish({ success: false, error: 'Timed out waiting for command output' }),
      ANSWER_MS,
    );
    sendCommand(serverId, listCommandOf(serverId)).then(
      (sent) => {
        if (!sent) finish({ success: false, error: 'Server is not running' });
      },
      (error) => finish({ success: false, error: messageOf(error) }),
    );
  });
}

export function registerListChannel(): void {
  handle(IPC_CHANNELS.REFRESH_ONLINE_PLAYERS, async (_event, serverId) =>
    serverId
      ? refreshOnlinePlayersViaListCommand(serverId)
      : { success: false, error: 'No server ID provided' },
  );
}
