import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { normalizeLogLine, physicalLines } from '#shared/rules/console-line';
import { compareGameVersions } from '#shared/rules/game-versions';
import type { SavedLengths } from '#shared/rules/saved-lengths';
import { config } from '../configuration';
import { getGameVersion } from '../console';
import { getServerProcess, isServerRunning, sendServerCommand } from '../game';
import { trace } from './trace';
import { expectOwnSave, untilWorldIsWritten } from './world-writes';

const SAVE_COMMANDS = {
  java: { hold: ['save-off', 'save-all flush'], resume: 'save-on' },
  /** "flush" would make these stand still for ever. */
  javaBefore110: { hold: ['save-off', 'save-all'], resume: 'save-on' },
  bedrock: { hold: ['save hold'], query: 'save query', resume: 'save resume' },
} as const;

const SAVED_LINE_PATTERN = /^(?:Saved the (?:game|world)|ThreadedAnvilChunkStorage: All chunks are saved)$/;
const JAVA_WAIT_MS = 20_000;
/** For a Bedrock server that does not answer. One that says that it still saves gets as long as the other. */
const BEDROCK_WAIT_MS = 8_000;
const QUERY_EVERY_MS = 500;
/** Characters of what the game says. The list of a large Bedrock world has some hundred thousand. */
const REMEMBERED = 4 * 1024 * 1024;

/** Whatever the platform: the folder may have come from another one. */
const isBedrockFolder = (folder: string): boolean =>
  ['bedrock_server.exe', 'bedrock_server'].some((name) => existsSync(join(folder, name)));

/** Reads the answer to a query, once all of it is there. */
export function parseSavedLengths(output: string): SavedLengths | undefined {
  const [, list] = /Data saved\. Files are now ready to be copied\.\s*?\n([^\n]+)\n/.exec(output) ?? [];
  if (list === undefined) return undefined;
  const files = list.replace(/^\[\d{4}-\d\d-\d\d [^\]]*\]\s*/, '').matchAll(/(.+?):(\d+)(?:, |\s*$)/g);
  return new Map(Array.from(files, ([, name, length]) => [`worlds/${name}`, Number(length)]));
}

/** Whether the game itself says that its world is on the disk. Players can write the same words into the chat. */
export const tellsOfSave = (output: string): boolean =>
  physicalLines(output).some(
    (line) => line.includes('aved') && SAVED_LINE_PATTERN.test(normalizeLogLine(line)),
  );

/** What the game says from now on. */
class Listener {
  text = '';
  readonly #output = getServerProcess()?.stdout;
  #heard = () => {};

  constructor() {
    this.#output?.on('data', this.#take).once('close', this.#end);
  }

  readonly #take = (chunk: unknown) => {
    this.text = (this.text + chunk).slice(-REMEMBERED);
    this.#heard();
  };

  readonly #end = () => this.#heard();

  /** Answers after this time, or as soon as the condition holds or the game has ended. */
  async wait(ms: number, isEnough: () => boolean): Promise<void> {
    await new Promise<void>((resolve) => {
      const timer = setTimeout(resolve, ms);
      this.#heard = () => {
        if (!isEnough() && isServerRunning() && !this.#output?.destroyed) return;
        clearTimeout(timer);
        resolve();
      };
      this.#heard();
    });
    this.#heard = () => {};
  }

  stop(): void {
    this.#output?.off('data', this.#take).off('close', this.#end);
  }
}

function send(command: string): void {
  try {
    sendServerCommand(command);
  } catch {
    // The game has just ended, and what it had to save is saved.
  }
}

/** Asks a Bedrock server that holds still what to copy. Undefined when none runs, or when it does not tell. */
export async function askSavedLengths(): Promise<SavedLengths | undefined> {
  if (!isServerRunning() || !isBedrockFolder(config().serverDir)) return undefined;
  const answer = new Listener();
  const begin = Date.now();
  const limit = () =>
    /previous save has not been completed/i.test(answer.text) ? JAVA_WAIT_MS : BEDROCK_WAIT_MS;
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

/** Backups and uploads may want the game to hold still at the same time. It goes on after the last one. */
let holders = 0;
let hold: Hold | undefined;

/**
 * Makes a running game write its world to the disk and hold still. One that does not say in time that it has done so
 * stops nothing. Callers call `resumeAutosaveAfterBackup` afterwards, however things went. A game that holds still already
 * writes nothing anew: that would spoil what another caller is copying.
 */
export function flushWorldForBackup(): Promise<SavedLengths | undefined> {
  holders += 1;
  if (!isServerRunning()) {
    trace('flushWorldForBackup: server not running, skip');
    return Promise.resolve(undefined);
  }
  const game = getServerProcess();
  const isStill = hold?.game === game && !hold?.isOver.aborted;
  hold = hold && isStill ? hold : { game, isOver: untilWorldIsWritten(), savedLengths: save() };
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
  const answer = new Listener();
  const isSaved = () => tellsOfSave(answer.text);
  const version = getGameVersion();
  const isOld = version !== undefined && compareGameVersions(version, '1.10') < 0;
  for (const command of SAVE_COMMANDS[isOld ? 'javaBefore110' : 'java'].hold) send(command);
  await answer.wait(JAVA_WAIT_MS, isSaved);
  answer.stop();
  const saveCompleteLineSeen = isSaved();
  if (!saveCompleteLineSeen) expectOwnSave(false); // what it still writes, it writes during the copy
  trace('flushWorldForBackup: java done', { ms: Date.now() - begin, saveCompleteLineSeen });
  return undefined;
}

/** Lets the game save by itself again, unless another caller still copies its world. */
export function resumeAutosaveAfterBackup(): void {
  holders -= 1;
  if (holders > 0) return;
  hold = undefined;
  if (!isServerRunning()) return;
  trace('resumeAutosaveAfterBackup');
  send(SAVE_COMMANDS[isBedrockFolder(config().serverDir) ? 'bedrock' : 'java'].resume);
}
