import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { abortableSleep } from '#node/cancellation';
import { normalizeLogLine, physicalLines } from '#shared/rules/console-line';
import { compareGameVersions } from '#shared/rules/game-versions';
import type { SavedLengths } from '#shared/rules/saved-lengths';
import { config } from '../configuration';
import { getGameVersion, onLine } from '../console';
import { getServerProcess, isGameInBackground, isServerRunning, sendServerCommand } from '../game';
import { trace } from './trace';
import { expectOwnSave, worldWriteSignal } from './world-writes';

const SAVE_COMMANDS = {
  java: { hold: ['save-off', 'save-all flush'], resume: 'save-on' },
  /** "flush" would block these versions for ever. */
  javaBefore110: { hold: ['save-off', 'save-all'], resume: 'save-on' },
  bedrock: { hold: ['save hold'], query: 'save query', resume: 'save resume' },
} as const;

const SAVED_LINE_PATTERN = /^(?:Saved the (?:game|world)|ThreadedAnvilChunkStorage: All chunks are saved)$/;
/** How long a save may take. */
const SAVE_MS = 20_000;
/** How long a Bedrock server may take to answer, unless it reports an unfinished save. */
const BEDROCK_ANSWER_MS = 8_000;
const QUERY_EVERY_MS = 500;
/** Characters of console output. The file list of a large Bedrock world has several hundred thousand. */
const REMEMBERED = 4 * 1024 * 1024;

/** Independent of the platform: the folder may come from another computer. */
const isBedrockFolder = (folder: string): boolean =>
  ['bedrock_server.exe', 'bedrock_server'].some((name) => existsSync(join(folder, name)));

/** Parses the answer to a save query once it is complete. */
export function parseSavedLengths(output: string): SavedLengths | undefined {
  const [, list] = /Data saved\. Files are now ready to be copied\.\s*?\n([^\n]+)\n/.exec(output) ?? [];
  if (list === undefined) return undefined;
  const files = list.replace(/^\[\d{4}-\d\d-\d\d [^\]]*\]\s*/, '').matchAll(/(.+?):(\d+)(?:, |\s*$)/g);
  return new Map(Array.from(files, ([, name, length]) => [`worlds/${name}`, Number(length)]));
}

/** Whether the output contains the game's own "saved" line. Players can write the same words into the chat. */
export const confirmsSave = (output: string): boolean =>
  physicalLines(output).some(
    (line) => line.includes('aved') && SAVED_LINE_PATTERN.test(normalizeLogLine(line)),
  );

/** Collects a Bedrock server's output from now on, because its file list can be longer than a console line. */
class Listener {
  text = '';
  readonly #output = getServerProcess()?.stdout;
  #onOutput = () => {};

  constructor() {
    this.#output?.on('data', this.#take).once('close', this.#end);
  }

  readonly #take = (chunk: unknown) => {
    this.text = (this.text + chunk).slice(-REMEMBERED);
    this.#onOutput();
  };

  readonly #end = () => this.#onOutput();

  /** Resolves when the condition holds, when the game has ended, or after this time. */
  async wait(ms: number, isEnough: () => boolean): Promise<void> {
    await new Promise<void>((resolve) => {
      const timer = setTimeout(resolve, ms);
      this.#onOutput = () => {
        if (!isEnough() && isServerRunning() && !this.#output?.destroyed) return;
        clearTimeout(timer);
        resolve();
      };
      this.#onOutput();
    });
    this.#onOutput = () => {};
  }

  stop(): void {
    this.#output?.off('data', this.#take).off('close', this.#end);
  }
}

function send(command: string): void {
  try {
    sendServerCommand(command);
  } catch {
    // The game has just ended and has saved its world.
  }
}

/**
 * Asks a Bedrock server with paused saves which files to copy. Returns undefined when no such server runs or answers.
 */
export async function askSavedLengths(): Promise<SavedLengths | undefined> {
  if (!isServerRunning() || !isBedrockFolder(config().serverDir)) return undefined;
  const answer = new Listener();
  const begin = Date.now();
  const limit = () =>
    /previous save has not been completed/i.test(answer.text) ? SAVE_MS : BEDROCK_ANSWER_MS;
  let lengths: SavedLengths | undefined;
  try {
    while (!lengths && isServerRunning() && Date.now() < begin + limit()) {
      send(SAVE_COMMANDS.bedrock.query);
      await answer.wait(QUERY_EVERY_MS, () => {
        lengths = parseSavedLengths(answer.text);
        return lengths !== undefined;
      });
    }
  } finally {
    answer.stop();
  }
  return lengths;
}

interface Hold {
  readonly game: ReturnType<typeof getServerProcess>;
  /** Aborted once the game writes again. */
  readonly isOver: AbortSignal;
  readonly savedLengths: Promise<SavedLengths | undefined>;
}

/** Backups and uploads may pause the saves at the same time. The game resumes after the last one. */
let holders = 0;
let hold: Hold | undefined;

/**
 * Makes a running game write its world to the disk and pause its saves. A game that does not confirm this in time
 * does not stop the backup. Callers always call `resumeAutosaveAfterBackup` afterwards. A game that is paused already
 * does not save again, since that would spoil another caller's copy.
 */
export function flushWorldForBackup(): Promise<SavedLengths | undefined> {
  holders += 1;
  if (!isServerRunning() || isGameInBackground()) {
    trace(`flushWorldForBackup: server ${isServerRunning() ? 'in background' : 'not running'}, skip`);
    return Promise.resolve(undefined);
  }
  const game = getServerProcess();
  const isCurrent = hold?.game === game && !hold?.isOver.aborted;
  hold = hold && isCurrent ? hold : { game, isOver: worldWriteSignal(), savedLengths: save() };
  return hold.savedLengths;
}

async function save(): Promise<SavedLengths | undefined> {
  const begin = Date.now();
  expectOwnSave(true);
  if (isBedrockFolder(config().serverDir)) {
    for (const command of SAVE_COMMANDS.bedrock.hold) send(command);
    const lengths = await askSavedLengths();
    expectOwnSave(false);
    trace('flushWorldForBackup: bedrock done', { ms: Date.now() - begin, files: lengths?.size });
    return lengths;
  }
  const saved = new AbortController();
  const stopListening = onLine((line) => {
    if (confirmsSave(line)) saved.abort();
  });
  const version = getGameVersion();
  const isOld = version !== undefined && compareGameVersions(version, '1.10') < 0;
  for (const command of SAVE_COMMANDS[isOld ? 'javaBefore110' : 'java'].hold) send(command);
  const end = AbortSignal.any([saved.signal, worldWriteSignal()]);
  await abortableSleep(SAVE_MS, end).catch(() => {});
  stopListening();
  const saveCompleteLineSeen = saved.signal.aborted;
  if (!saveCompleteLineSeen) expectOwnSave(false); // later writes of this save happen during the copy and count
  trace('flushWorldForBackup: java done', { ms: Date.now() - begin, saveCompleteLineSeen });
  return undefined;
}

/** Lets the game save again, unless another caller still copies its world. */
export function resumeAutosaveAfterBackup(): void {
  holders -= 1;
  if (holders > 0) return;
  hold = undefined;
  if (!isServerRunning() || isGameInBackground()) return;
  trace('resumeAutosaveAfterBackup');
  send(SAVE_COMMANDS[isBedrockFolder(config().serverDir) ? 'bedrock' : 'java'].resume);
}
