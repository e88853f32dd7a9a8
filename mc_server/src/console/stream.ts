import type { Socket } from 'node:net';
import type { WebSocket } from 'ws';
import { readGameVersion } from '#shared/rules/startup-line';
import { formatStage, type Stage } from '#shared/texts/stages';
import type { ConsoleEntry, ConsoleLineEvent, ServerStatusEvent } from '#shared/types/control/console';
import { OnlinePlayers } from './players';
import { PromptAnswerer } from './prompts';
import { Subscribers } from './subscribers';

const KEPT_ENTRIES = 500;

const buffer: ConsoleEntry[] = [];
const subscribers = new Subscribers();
const players = new OnlinePlayers();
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

const textOf = (entry: ConsoleEntry) =>
  JSON.stringify({ type: 'console', ...entry } satisfies ConsoleLineEvent);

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
  players.track(line);
  gameVersion ??= readGameVersion(line);
  if (subscribers.any) subscribers.send(textOf(entry));
}

/** Shows the current stage of the service's work in the console. */
export const addStage = (stage: Stage): void => addLine(formatStage(stage), 'stdout', stage);

/** Sends an event to the current subscribers only. */
export function broadcastEvent(event: ServerStatusEvent): void {
  if (event.status === 'offline') {
    console.error('[mc_server] server_status ? offline', event.reason, event.exitCode);
  }
  subscribers.send(JSON.stringify(event));
}

/** Sends the buffered entries, and then all new ones until the connection closes. */
export function subscribe(connection: WebSocket, socket: Socket): void {
  subscribers.add(connection, socket);
  connection.once('close', () => subscribers.remove(connection));
  for (const entry of buffer) subscribers.sendTo(connection, textOf(entry));
}

export const getBuffer = (): readonly ConsoleEntry[] => [...buffer];

/** In the order in which the players joined. */
export const getOnlinePlayers = (): readonly string[] => players.names;

/** The version that the running game printed at its start. */
export const getGameVersion = (): string | undefined => gameVersion;

/** Clears the output and the players of the previous run. */
export function clearBuffer(): void {
  buffer.length = 0;
  players.clear();
  gameVersion = undefined;
}
