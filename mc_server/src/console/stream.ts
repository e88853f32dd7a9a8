import type { Socket } from 'node:net';
import type { WebSocket } from 'ws';
import { readGameVersion } from '#shared/rules/startup-line';
import { type Stage, wordStage } from '#shared/texts/stages';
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

/** The owner of the game says how a command reaches it. */
export function connectGameInput(write: (command: string) => void): void {
  writeToGame = write;
}

/** Whoever brings mods into the folder says whether all of them came: see `PromptAnswerer`. */
export function setContentComplete(isComplete: boolean): void {
  prompts.isContentComplete = isComplete;
}

/** Fails while no game runs. */
export const sendToGame = (command: string): void => writeToGame(command);

const textOf = (entry: ConsoleEntry) =>
  JSON.stringify({ type: 'console', ...entry } satisfies ConsoleLineEvent);

/** Adds an entry to this server's console and shows it to everybody who follows. */
export function addLine(line: string, stream: ConsoleEntry['stream'] = 'stdout', phrase?: Stage): void {
  try {
    prompts.offer(line, sendToGame);
  } catch {
    // Nobody is there to be answered.
  }
  const entry: ConsoleEntry = { stream, line, phrase, timestamp: Date.now() };
  buffer.push(entry);
  if (buffer.length > KEPT_ENTRIES) buffer.shift();
  players.track(line);
  gameVersion ??= readGameVersion(line);
  if (subscribers.any) subscribers.send(textOf(entry));
}

/** Shows there what the service does at this moment. */
export const addStage = (stage: Stage): void => addLine(wordStage(stage), 'stdout', stage);

/** Tells everybody who follows at this moment. */
export function broadcastEvent(event: ServerStatusEvent): void {
  if (event.status === 'offline') {
    console.error('[mc_server] server_status ? offline', event.reason, event.exitCode);
  }
  subscribers.send(JSON.stringify(event));
}

/** Sends what the buffer holds and then, until the connection closes, everything new. */
export function subscribe(connection: WebSocket, socket: Socket): void {
  subscribers.add(connection, socket);
  connection.once('close', () => subscribers.remove(connection));
  for (const entry of buffer) subscribers.sendTo(connection, textOf(entry));
}

export const getBuffer = (): readonly ConsoleEntry[] => [...buffer];

/** In the order in which they joined. */
export const getOnlinePlayers = (): readonly string[] => players.names;

/** Of the game that runs, as it named it at its start. */
export const getGameVersion = (): string | undefined => gameVersion;

/** A new run begins: neither its output nor its players are there yet. */
export function clearBuffer(): void {
  buffer.length = 0;
  players.clear();
  gameVersion = undefined;
}
