import { abortableSleep } from '#node/cancellation';
import { normalizeLogLine } from '#shared/rules/console-line';
import { onLine } from '../console';
import { getServerProcess, watchGame } from '../game';

/*
 * Detects that a game writes to its world although its saves are paused: because it stops, or because a player, a
 * task or a plugin saves. Files copied until then may mix two states of the world.
 */

type WorldEvent = 'starts' | 'stops' | 'has saved' | 'saves';

const WORLD_MESSAGES: readonly (readonly [WorldEvent, RegExp])[] = [
  ['starts', /^Starting minecraft server/i],
  ['stops', /^(?:Stopping (?:the )?server|Server stop requested)/],
  ['has saved', /^Saved the (?:game|world)/],
  ['saves', /^Saving(?: the game|\.\.\.)/],
  [
    'saves',
    /^(?:Automatic saving is now enabled|Turned on world auto-saving|Changes to the world are resumed)/,
  ],
];
/** The operators' notice about another player's command. */
const RELAYED_COMMAND = /^\[[^\]:]+: (.*)\]$/;

/** What a console line says about the world. */
export function worldEventIn(line: string): WorldEvent | undefined {
  if (!/sav|stop|start|resume/i.test(line)) return undefined;
  const text = normalizeLogLine(line).replace(RELAYED_COMMAND, '$1');
  return WORLD_MESSAGES.find(([, sign]) => sign.test(text))?.[0];
}

let writes = new AbortController();
let changesOfState = new AbortController();
let isStopping = false;
let isOwnSave = false;

function abortWriteSignal(): void {
  writes.abort();
  writes = new AbortController();
}

/** Called when a game starts or ends. If a start script starts the game again, only the console shows it. */
function changeState(): void {
  isStopping = false;
  isOwnSave = false;
  changesOfState.abort();
  changesOfState = new AbortController();
  abortWriteSignal();
}

function handleLine(line: string): void {
  const event = worldEventIn(line);
  if (!event) return;
  if (event === 'starts') changeState();
  else if (event === 'stops') {
    isStopping = true;
    abortWriteSignal();
  } else if (!isOwnSave) abortWriteSignal();
  else if (event === 'has saved') isOwnSave = false;
}

/** Must be called once, before the first game starts. */
export function watchWorldWrites(): void {
  watchGame({ gameStarted: changeState, gameEnded: changeState });
  onLine((line) => {
    if (getServerProcess()) handleLine(line); // installers write to the console too
  });
}

/** Aborted as soon as the game starts, ends or writes to its world. */
export const worldWriteSignal = (): AbortSignal => writes.signal;

/** Marks the time of a save that this service requests, which does not count as a write by the game. */
export function expectOwnSave(isExpected: boolean): void {
  isOwnSave = isExpected;
}

/** Longer than a large world needs to save. */
const LONGEST_STOP_MS = 10 * 60_000;

/** A stopping game saves once more and ignores commands. */
export async function waitForStop(): Promise<void> {
  if (isStopping) await abortableSleep(LONGEST_STOP_MS, changesOfState.signal).catch(() => {});
}
