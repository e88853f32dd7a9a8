import type { Socket } from 'node:net';
import type { WebSocket } from 'ws';
import { Listeners } from '#node/listeners';
import { readPlayerEvent } from '#shared/rules/player-lines';
import { readGameVersion } from '#shared/rules/startup-line';
import { formatStage, type Stage } from '#shared/texts/stages';
import type {
  ConsoleEntry,
  ConsoleLineEvent,
  OnlinePlayersEvent,
  ServerStatusEvent,
} from '#shared/types/control/console';
import { OnlinePlayers } from './players';
import { PromptAnswerer } from './prompts';
import { Subscribers } from './subscribers';

const KEPT_ENTRIES = 500;

const buffer: ConsoleEntry[] = [];
const subscribers = new Subscribers();
const players = new OnlinePlayers();
const lineListeners = new Listeners<[line: string]>('Console');
const bedrockListeners = new Listeners<[id: string, name: string]>('Players');
const prompts = new PromptAnswerer();

let gameVersion: string | undefined;

let writeToGame = (_command: string): void => {
  throw new Error('Server is not running');
};

/** Sets how commands reach the game. */
export function connectGameInput(write: (command: string) => void): void {
  writeToGame = write;
}

/** Sets whether all mods of the server could be downloaded; see `PromptAnswerer`. */
export function setContentComplete(isComplete: boolean): void {
  prompts.isContentComplete = isComplete;
}

/** Throws while no game runs. */
export const sendToGame = (command: string): void => writeToGame(command);

/** Calls the listener for each new line. The returned function unsubscribes. */
export const onLine = (listener: (line: string) => void): (() => void) => lineListeners.add(listener);

/** Calls the listener when a Bedrock player joins. `id`: an XUID, or a UUID when Floodgate has admitted the player. */
export const onBedrockPlayer = (listener: (id: string, name: string) => unknown): (() => void) =>
  bedrockListeners.add(listener);

const textOf = (entry: ConsoleEntry) =>
  JSON.stringify({ type: 'console', ...entry } satisfies ConsoleLineEvent);
const playersText = () =>
  JSON.stringify({ type: 'players', players: players.names } satisfies OnlinePlayersEvent);

/** Adds an entry to this server's console and sends it to all subscribers. */
export function addLine(line: string, stream: ConsoleEntry['stream'] = 'stdout', phrase?: Stage): void {
  try {
    prompts.offer(line, sendToGame);
  } catch {
    // The game has ended and needs no answer.
  }
  const entry: ConsoleEntry = { stream, line, phrase, timestamp: Date.now() };
  buffer.push(entry);
  if (buffer.length > KEPT_ENTRIES) buffer.shift();
  gameVersion ??= readGameVersion(line);
  if (subscribers.any) subscribers.send(textOf(entry));
  followPlayers(line);
  lineListeners.tell(line);
}

function followPlayers(line: string): void {
  const event = readPlayerEvent(line);
  if (!event) return;
  if (players.apply(event)) subscribers.send(playersText());
  if (event.kind === 'joined' && event.bedrockId) bedrockListeners.tell(event.bedrockId, event.name);
}

/** Shows the current stage of the service's work in the console. */
export const addStage = (stage: Stage): void => addLine(formatStage(stage), 'stdout', stage);

/** Sends an event to the current subscribers only. */
export function broadcastEvent(event: ServerStatusEvent): void {
  if (event.status === 'offline') {
    // Support searches for exactly this text.
    console.error('[mc_server] server_status ? offline', event.reason, event.exitCode);
  }
  subscribers.send(JSON.stringify(event));
}

/** Sends the buffered entries and the online players, and then all changes until the connection closes. */
export function subscribe(connection: WebSocket, socket: Socket): void {
  subscribers.add(connection, socket);
  connection.once('close', () => subscribers.remove(connection));
  for (const entry of buffer) subscribers.sendTo(connection, textOf(entry));
  subscribers.sendTo(connection, playersText());
}

export const getBuffer = (): readonly ConsoleEntry[] => [...buffer];

/** In the order in which the players joined. */
export const getOnlinePlayers = (): readonly string[] => players.names;

/** Replaces the online players by a complete list. */
export function setOnlinePlayers(names: readonly string[]): void {
  players.replace(names);
  subscribers.send(playersText());
}

/** The version that the running game printed at its start. */
export const getGameVersion = (): string | undefined => gameVersion;

/** Clears the output and the players of the previous run. */
export function clearBuffer(): void {
  buffer.length = 0;
  players.clear();
  subscribers.send(playersText());
  gameVersion = undefined;
}
