import { abortableSleep } from '#node/cancellation';
import { normalizeLogLine } from '#shared/rules/console-line';
import { readLines } from '../console';
import { getServerProcess, watchGame } from '../game';

/*
 * Hears when a game writes to its world although it was told to hold still: because it stops, or because a player, a task
 * or a plugin wants it. What was copied until then may mix two states of the world.
 */

type Deed = 'starts' | 'stops' | 'has saved' | 'saves';

const SIGNS: readonly (readonly [Deed, RegExp])[] = [
  ['starts', /^Starting minecraft server/i],
  ['stops', /^(?:Stopping (?:the )?server|Server stop requested)/],
  ['has saved', /^Saved the (?:game|world)/],
  ['saves', /^Saving(?: the game|\.\.\.)/],
  [
    'saves',
    /^(?:Automatic saving is now enabled|Turned on world auto-saving|Changes to the world are resumed)/,
  ],
];
/** What operators read of a command that a player has given. */
const OF_PLAYER = /^\[[^\]:]+: (.*)\]$/;

/** What a line on the console of a game tells of its world. */
export function deedIn(line: string): Deed | undefined {
  if (!/sav|stop|start|resume/i.test(line)) return undefined;
  const text = normalizeLogLine(line).replace(OF_PLAYER, '$1');
  return SIGNS.find(([, sign]) => sign.test(text))?.[0];
}

let writes = new AbortController();
let changesOfState = new AbortController();
let isStopping = false;
let isOwnSave = false;

function tellOfWrites(): void {
  writes.abort();
  writes = new AbortController();
}

/** The game has started or ended, perhaps below a start script that runs on. */
function changeState(): void {
  isStopping = false;
  isOwnSave = false;
  changesOfState.abort();
  changesOfState = new AbortController();
  tellOfWrites();
}

function hear(line: string): void {
  const deed = deedIn(line);
  if (!deed) return;
  if (deed === 'starts') changeState();
  else if (deed === 'stops') {
    isStopping = true;
    tellOfWrites();
  } else if (!isOwnSave) tellOfWrites();
  else if (deed === 'has saved') isOwnSave = false;
}

/** To be called once, before the first game starts. */
export function followWorldWrites(): void {
  watchGame({
    gameStarted() {
      changeState();
      const output = getServerProcess()?.stdout;
      if (output) readLines(output, hear);
    },
    gameEnded: changeState,
  });
}

/** Aborted as soon as the game starts, ends or writes to its world. */
export const untilWorldIsWritten = (): AbortSignal => writes.signal;

/** Around a save that this service asks for: until the game says that it is done, it counts as no other one. */
export function expectOwnSave(isExpected: boolean): void {
  isOwnSave = isExpected;
}

/** More than a large world takes to be saved. */
const LONGEST_STOP_MS = 10 * 60_000;

/** A game that stops saves once more, and obeys no command any more. */
export async function untilStopIsOver(): Promise<void> {
  if (isStopping) await abortableSleep(LONGEST_STOP_MS, changesOfState.signal).catch(() => {});
}
