/*
 * Runs a `ConsoleSession` against a fake host and a fake clock, and checks the lines, insights and
 * loading state in its store. A test first fills the host's files and console, then opens the
 * session, lets the host speak and moves the clock on with `pass`. Nothing arrives by itself:
 * batches, analyses and delayed reads all wait for that clock. The host also records the calls it
 * gets, so tests can check what the session asked for.
 */
import { toast } from 'sonner';
import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import type { Failure } from '#shared/texts/failures';
import { formatStage, type Stage, stageOf } from '#shared/texts/stages';
import type { ConsolePhrase } from '#shared/types/contract/servers/live';
import type { ServerLogFile } from '#shared/types/contract/servers/logs';
import { changeLanguage, textsReady } from '../../../../locales/i18n';
import { ConsoleSession } from './console-session';

type Output = { readonly message: string; readonly phrase?: ConsolePhrase } | { readonly cleared: true };

/** A host with one server and its log files. `say` writes to the server's console. */
class FakeHost {
  /**
   * Log texts by file name. The host lists them in the order they were added.
   */
  readonly files = new Map<string, string>();
  /**
   * The channels called, each followed by the file name if one was given, such as
   * "read-server-log-file latest.log".
   */
  readonly asked: string[] = [];
  /** The console lines that the host remembers. */
  console: readonly string[] = [];
  phrases: Readonly<Record<string, ConsolePhrase>> = {};
  /** Reads wait for this promise. */
  reading: Promise<unknown> = Promise.resolve();
  /**
   * Undefined once the session has stopped following the console, which the tests use as proof.
   */
  #listener: ((output: { readonly serverId: string } & Output) => void) | undefined;

  readonly ipc = {
    on: (_channel: string, listener: NonNullable<typeof this.listener>) => {
      this.#listener = listener;
      return () => {
        this.#listener = undefined;
      };
    },
    invoke: async (channel: string, _serverId: string, name: string) => {
      this.asked.push(name ? `${channel} ${name}` : channel);
      if (channel === 'list-server-log-files')
        return { success: true, files: [...this.files.keys()].map(fileOf) };
      if (channel === 'get-log-content')
        return { success: true, content: this.console, phrases: this.phrases };
      // Subscribing and unsubscribing end up here. The session attaches a `catch` to the answer,
      // so it has to be a promise.
      if (channel !== 'read-server-log-file') return { ok: true };
      // Text and promise are both taken when the read begins. Changing `reading` afterwards delays
      // or speeds up later reads only.
      const content = this.files.get(name);
      await this.reading;
      if (content === undefined) return { success: false, error: 'File not found' };
      // The break at the end of a file starts no new line: "one\ntwo\n" counts as two.
      return { success: true, truncated: false, lineCount: content.trimEnd().split('\n').length, content };
    },
  };

  get listener() {
    return this.#listener;
  }

  say(output: Output, serverId = 'a'): void {
    this.#listener?.({ serverId, ...output });
  }
}

/**
 * `isCurrent` decides which file the session opens first, so only "latest.log" has it.
 */
const fileOf = (name: string): ServerLogFile => ({
  name,
  path: '',
  sizeBytes: 0,
  modifiedTime: 0,
  isCurrent: name === 'latest.log',
  isCompressed: false,
  category: 'log',
});
const numbered = (count: number, from = 1) =>
  Array.from({ length: count }, (_, place) => `Line ${from + place}`).join('\n');

// Returning the promise makes the tests wait until the texts are loaded.
beforeAll(() => textsReady);

let host: FakeHost;
let session: ConsoleSession;
beforeEach(() => {
  vi.useFakeTimers();
  host = new FakeHost();
  // The session reaches the host through `window`, so this has to be in place before a test opens
  // it.
  vi.stubGlobal('window', { hostBridge: host });
  session = new ConsoleSession('a', 'vanilla');
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const shown = () => session.store.getState().lines.map(({ index, raw }) => `${index} ${raw}`);
/** The first and the last kept line, and their number. */
const extent = () => {
  const lines = shown();
  return [lines[0], lines.at(-1), lines.length];
};
/**
 * The time runs on the fake clock from the moment of the call, so `pass` has to cover it.
 */
const in100ms = () => new Promise((resolve) => setTimeout(resolve, 100));
/**
 * Even with 0 ms this lets waiting promises settle, which is enough for an undelayed read to
 * finish.
 */
const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);

it('shows the log and then the new lines of the server in batches', async () => {
  host.files.set('latest.log', 'one\ntwo\n');
  const close = session.open();
  await pass();
  host.say({ message: 'three\r\nfour\n' });
  host.say({ message: 'of another server' }, 'b');
  host.say({ message: 'five' });
  // The messages have been received but wait for the next batch.
  expect(shown()).toEqual(['0 one', '1 two']);
  await pass(50);
  expect(
    shown()
      .slice(2)
      .map((line) => line.slice(2)),
  ).toEqual(['three', 'four', 'five']);
  close();
  expect(host.listener).toBeUndefined();
  expect(host.asked.at(-1)).toBe('unsubscribe-logs');
});

it('neither loses nor repeats lines that arrive while the log is read', async () => {
  host.files.set('latest.log', '[10:00:00] [Server thread/INFO]: Hi\n[10:00:01] [Server thread/INFO]: Ho');
  host.reading = in100ms();
  session.open();
  await pass();
  // The log has the first two messages with another prefix, so only the second "Ho" is new.
  for (const message of ['[10:00:00 INFO]: Hi', '[10:00:01 INFO]: Ho', '[10:00:01 INFO]: Ho'])
    host.say({ message });
  await pass(100);
  expect(session.store.getState().lines.map(({ content }) => content)).toEqual(['Hi', 'Ho', 'Ho']);
});

it('still shows lines that are missing in the log after reopening', async () => {
  const log = (text: string) => `[10:00:00] [Server thread/INFO]: ${text}`;
  const consoleLine = (text: string) => `[10:00:00 INFO]: ${text}`;
  const trace = ['Exception in thread "main" java.lang.Error', '\tat Game.main(Game.java:1)'];
  host.files.set('latest.log', ['Early', 'Done', 'Only here', 'Bye'].map(log).join('\n'));
  // The first trace is one message with two lines, the second comes as two messages. Both must end
  // up as separate lines.
  host.console = ['Starting', consoleLine('Done'), trace.join('\n'), consoleLine('Bye'), ...trace];
  host.reading = in100ms();
  session.open();
  await pass();
  // The host's console already ends with these lines, so they must not be added again from those
  // received during the read.
  for (const message of [consoleLine('Bye'), ...trace]) host.say({ message });
  await pass(200);
  const { lines } = session.store.getState();
  expect(lines.map(({ content }) => content)).toEqual([
    'Early',
    'Starting',
    'Done',
    'Only here',
    ...trace,
    'Bye',
    ...trace,
  ]);
  // The file has four lines but the merged view nine, and the numbers still run from 0 to 8
  // without gaps.
  expect(lines.map(({ index }) => index)).toEqual([...lines.keys()]);
});

it('shows a line once if only the log has a space at its end', async () => {
  const noPlayersLine = '[10:00:00] [Server thread/INFO]: There are 0 of a max of 20 players online:';
  host.files.set('latest.log', `${noPlayersLine} \n`);
  host.console = [noPlayersLine];
  session.open();
  await pass();
  expect(shown()).toEqual([`0 ${noPlayersLine} `]);
});

it('drops the old log when the server restarts during the read', async () => {
  host.files.set('latest.log', 'of the last run');
  host.reading = in100ms();
  session.open();
  await pass();
  // Clearing gives up the running read, so its late answer is ignored, and the numbering starts
  // again at 0.
  host.say({ cleared: true });
  host.say({ message: 'Starting' });
  await pass(200);
  expect(shown()).toEqual(['0 Starting']);
});

it('keeps the last 5,000 lines with their numbers', async () => {
  host.files.set('latest.log', numbered(6000));
  session.open();
  await pass();
  expect(extent()).toEqual(['1000 Line 1001', '5999 Line 6000', 5000]);
  // Of these 7,000 lines, numbered from 6000, the first 2,000 are skipped, but they still count:
  // the first kept one has the number 8000.
  host.say({ message: numbered(7000, 6001) });
  await pass(50);
  expect(extent()).toEqual(['8000 Line 8001', '12999 Line 13000', 5000]);
});

it('removes no lines while the user reads older ones', async () => {
  host.files.set('latest.log', numbered(5000));
  session.open();
  await pass();
  session.setFollowing(false);
  // The first batch makes 8,000 lines, the second would exceed the 10,000 allowed while reading.
  // The last ten would fit, but are left out too, because they would follow a gap.
  for (const [count, from] of [
    [3000, 5001],
    [3000, 8001],
    [10, 11_001],
  ] as const) {
    host.say({ message: numbered(count, from) });
    await pass(50);
  }
  expect(extent()).toEqual(['0 Line 1', '7999 Line 8000', 8000]);
  // Following again swaps in the latest 5,000 lines, including those that were held back: 11,010 -
  // 5,000 = 6010 is the first number.
  session.setFollowing(true);
  expect(extent()).toEqual(['6010 Line 6011', '11009 Line 11010', 5000]);
});

it('analyses the log after 200 new lines or two seconds', async () => {
  session.open();
  await pass();
  const troubles = () => session.store.getState().insights.map(({ lineIndices }) => lineIndices);
  host.say({ message: 'FAILED TO BIND TO PORT' });
  // The two seconds start when the batch is shown, not when the message arrives, so the analysis
  // falls into the next 200 ms.
  await pass(1900);
  expect(troubles()).toEqual([]);
  await pass(200);
  expect(troubles()).toEqual([[0]]);
  // Exactly 200 lines, numbered 1 to 200, so the analysis runs with the batch and does not wait
  // for the timer.
  host.say({ message: `${numbered(199)}\nFAILED TO BIND TO PORT` });
  await pass(50);
  expect(troubles()).toEqual([[0, 200]]);
});

it('shows the file that was chosen last, and stops following the console meanwhile', async () => {
  host.files.set('latest.log', 'now').set('old.log', 'then');
  session.open();
  await pass();
  host.reading = in100ms();
  session.select('old.log');
  expect(host.listener).toBeUndefined();
  // The read of "old.log" keeps its delay and therefore answers after that of "latest.log". Its
  // answer must not replace the newer choice.
  host.reading = Promise.resolve();
  session.select('latest.log');
  await pass(200);
  expect(shown()).toEqual(['0 now']);
  expect(host.listener).toBeDefined();
});

it('reports an unreadable file, but not a server without files', async () => {
  const error = vi.spyOn(toast, 'error');
  session.open();
  await pass();
  // An empty list of files is a normal case: the session shows the console's own lines without
  // trying to read a log.
  expect(host.asked).not.toContain('read-server-log-file latest.log');
  expect(session.store.getState()).toMatchObject({ lines: [], isLoading: false });
  expect(error).not.toHaveBeenCalled();

  session.select('gone.log');
  await pass();
  expect(error).toHaveBeenCalledWith(expect.anything(), { description: 'File not found' });
});

it('translates the lines of a server start, including earlier ones', async () => {
  // Lines are translated when they are added, so the language has to change before the session
  // opens.
  await changeLanguage('es');
  const before = stageOf('startingServer');
  const now: Stage = { ...stageOf('downloadingServer'), progress: { percent: 45 } };
  host.console = [formatStage(before), 'Hi'];
  // Phrases are found by the original text of a line. "Hi" has none and stays as it is.
  host.phrases = { [formatStage(before)]: before };
  const close = session.open();
  await vi.advanceTimersByTimeAsync(0);
  host.say({ message: formatStage(now), phrase: now });
  const failure: Failure = { code: 'serverMustStop', values: { server: 'Friday' } };
  host.say({ message: 'Friday is running. Stop it first.', phrase: { failure } });
  await vi.advanceTimersByTimeAsync(1000);
  close();
  // The lines keep their Spanish text after the switch. It comes before the check, so that a
  // failure here leaves no other test in Spanish.
  await changeLanguage('en');
  expect(shown()).toEqual([
    '0 Iniciando el servidor',
    '1 Hi',
    '2 Descargando el servidor 45%',
    '3 Friday está en marcha. Detenlo primero.',
  ]);
});
