import { normalizeLogLine, physicalLines } from '#shared/rules/console-line';
import { addLogLineListener } from './console-log';
import { sendCommand } from './service-state';

/** The game answers within a tick. Plugins may answer with an unknown text or not at all. */
const ANSWER_MS = 1500;

const REFUSED = new RegExp(
  [
    'Unknown (?:or incomplete )?command',
    'Incorrect argument for command',
    'No player was found',
    'No targets matched',
    'That player (?:cannot be found|does not exist)',
    'Could not find player',
    '(?:Error: )?Player not found',
    'Invalid IP address',
    'You have entered an invalid IP address',
  ].join('|'),
  'i',
);
const DONE = /^(?:Kicked|Banned|Unbanned|Added|Removed|Made|Opped|De-opped|Nothing changed|Player is )/i;

interface CommandOutcome {
  /** False if the server is not running. */
  readonly sent: boolean;
  /** The error message of the game, if it refused the command. */
  readonly refusal?: string;
}

/** Sends a command about players to the console, and returns whether the game refused it. */
export function sendPlayerCommand(serverId: string, command: string): Promise<CommandOutcome> {
  return new Promise((resolve, reject) => {
    let timer: NodeJS.Timeout | undefined;
    const end = () => {
      clearTimeout(timer);
      removeListener();
    };
    const finish = (outcome: CommandOutcome) => {
      end();
      resolve(outcome);
    };
    const removeListener = addLogLineListener(serverId, (message) => {
      for (const line of physicalLines(message)) {
        const text = normalizeLogLine(line).trim();
        if (text.search(REFUSED) === 0) return finish({ sent: true, refusal: text });
        if (DONE.test(text)) return finish({ sent: true });
      }
    });
    sendCommand(serverId, command).then(
      (sent) => {
        if (!sent) return finish({ sent });
        timer = setTimeout(() => finish({ sent }), ANSWER_MS);
      },
      (error: unknown) => {
        end();
        reject(error);
      },
    );
  });
}
