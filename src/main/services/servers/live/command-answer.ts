import { normalizeLogLine, physicalLines } from '#shared/rules/console-line';
import { addLogLineListener } from './console-log';
import { sendCommand } from './service-state';

/** The game answers within a tick. Plugins may answer in words that nobody knows, or not at all. */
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
  /** False when no game runs that could hear it. */
  readonly sent: boolean;
  /** What the game said when it did not do it. */
  readonly refusal?: string;
}

/** Writes a command that concerns players to the console, and listens whether the game refuses it. */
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
        timer = setTimeout(finish, ANSWER_MS, { sent });
      },
      (error: unknown) => {
        end();
        reject(error);
      },
    );
  });
}
