import { toast } from 'sonner';
import { createStore } from 'zustand/vanilla';
import type { ConsolePhrase } from '#shared/types/contract/servers/live';
import type { LogCategory, ServerLogFile } from '#shared/types/contract/servers/logs';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import {
  ANALYSIS_DEBOUNCE_MS,
  ANALYSIS_LINE_THRESHOLD,
  LOG_FLUSH_INTERVAL_MS,
  MAX_LOG_LINES,
} from '../../../../lib/console-limits';
import { failureText, toastFailure } from '../../../../lib/failure-text';
import { host } from '../../../../lib/host';
import { isSameData } from '../../../../lib/same-data';
import { stageText } from '../../../../lib/stage-text';
import { t } from '../../../../locales/i18n';
import { saidSince, withHeardLines } from './heard-lines';
import { analyzeLogs, type LogInsight } from './log-insights';
import { type LogLine, parseLogLine } from './log-parser';

export const CURRENT_LOG = 'latest.log';

interface ConsoleState {
  readonly files: readonly ServerLogFile[];
  /** A name; the one of the current log stands for the live console. */
  readonly selectedFile: string;
  /** The last lines of the selected file, or of the console. */
  readonly lines: readonly LogLine[];
  /** The user is at the end of the console. Anywhere else they read, and what they read is not taken away. */
  readonly isFollowing: boolean;
  readonly insights: readonly LogInsight[];
  /** Nothing before the last part of the file was looked at. */
  readonly isTooLarge: boolean;
  readonly isLoading: boolean;
}

const EMPTY = {
  lines: [],
  insights: [],
  isTooLarge: false,
  isFollowing: true,
} satisfies Partial<ConsoleState>;

/** What stands after the last line break is a line of its own, unless nothing does. */
function splitLines(text: string): readonly string[] {
  const lines = text.split(/\r?\n/);
  return lines.length > 1 && lines.at(-1) === '' ? lines.slice(0, -1) : lines;
}

/** One visit to the console of a server: its live output, or one of its log files. */
export class ConsoleSession {
  readonly store = createStore<ConsoleState>()(() => ({
    ...EMPTY,
    files: [],
    selectedFile: CURRENT_LOG,
    isLoading: true,
  }));

  /** As many as are held; the user may read older ones. */
  #latest: readonly LogLine[] = [];
  /** Heard and not shown yet. */
  #pending: string[] = [];
  /** The lines that the host has as codes too. They are compared as they came, and shown in the user's words. */
  readonly #phrases = new Map<string, ConsolePhrase>();
  /** The number of the next line. */
  #nextIndex = 0;
  #linesSinceAnalysis = 0;
  #flushTimer: ReturnType<typeof setTimeout> | undefined;
  #analysisTimer: ReturnType<typeof setTimeout> | undefined;
  /** The read that is awaited. Another one, or a new run of the server, takes its place. */
  #reading: symbol | undefined;
  #endTail: (() => void) | undefined;

  constructor(
    private readonly serverId: string,
    private readonly serverType: string | undefined,
  ) {}

  /** Follows the console and reads what it said before. The returned function ends the visit. */
  open(): () => void {
    const reading = this.#beginReading();
    this.#followTail();
    void this.#readFirstFile(reading);
    return () => {
      this.#reading = undefined;
      this.#stopTail();
      this.#forgetPending();
    };
  }

  /** Answers the files, or nothing when they cannot be listed. */
  async refreshFiles(): Promise<readonly ServerLogFile[] | undefined> {
    try {
      const { success, files } = await host().ipc.invoke(IPC_CHANNELS.LIST_SERVER_LOG_FILES, this.serverId);
      if (!success) return undefined;
      this.store.setState({ files });
      return files;
    } catch {
      toast.error(t('dashboard:logs.failedToRetrieveFiles'));
      return undefined;
    }
  }

  select(selectedFile: string, category?: LogCategory): void {
    const listed = this.store.getState().files.find(({ name }) => name === selectedFile)?.category;
    const reading = this.#beginReading();
    this.store.setState({ ...EMPTY, selectedFile });
    if (selectedFile === CURRENT_LOG) this.#followTail();
    else this.#stopTail();
    void this.#read(reading, selectedFile, category ?? listed);
  }

  /** Empties the live console; the log on the disk stays. */
  clear(): void {
    if (this.store.getState().selectedFile !== CURRENT_LOG) return;
    this.#reading = undefined;
    this.#forgetPending();
    this.#nextIndex = 0;
    this.#latest = [];
    this.store.setState({ ...EMPTY, isLoading: false });
  }

  setFollowing(isFollowing: boolean): void {
    if (this.store.getState().isFollowing === isFollowing) return;
    this.store.setState({ isFollowing, ...(isFollowing && { lines: this.#latest }) });
  }

  /** Adds a line of the window's own. */
  note(text: string): void {
    this.#hold([text]);
  }

  #beginReading(): symbol {
    const reading = Symbol();
    this.#reading = reading;
    this.#forgetPending();
    this.store.setState({ isLoading: true });
    return reading;
  }

  async #readFirstFile(reading: symbol): Promise<void> {
    const files = await this.refreshFiles();
    if (this.#reading !== reading) return;
    const first = files?.find(({ isCurrent }) => isCurrent) ?? files?.[0];
    if (first && first.name !== CURRENT_LOG) this.select(first.name, first.category);
    else if (files && !first) this.#endReading(reading, '', {}, await this.#allHeard());
    else await this.#read(reading, CURRENT_LOG, 'log');
  }

  async #read(reading: symbol, file: string, category: LogCategory | undefined): Promise<void> {
    const { ipc } = host();
    try {
      const answer = await ipc.invoke(
        IPC_CHANNELS.READ_SERVER_LOG_FILE,
        this.serverId,
        file,
        category,
        MAX_LOG_LINES,
      );
      if (this.#reading !== reading) return;
      if (!answer.success) {
        this.#endReading(reading, '');
        if (answer.error) toastFailure(t('dashboard:logs.errorReadingFile'), answer);
        return;
      }
      const heard = file === CURRENT_LOG ? await this.#allHeard() : [];
      this.#endReading(reading, answer.content, answer, heard);
    } catch (error) {
      if (this.#reading !== reading) return;
      this.#endReading(reading, '');
      toastFailure(t('dashboard:logs.failedToReadFile'), error);
    }
  }

  /** The last lines of the console. Not every server writes a log, and none writes everything there. */
  async #allHeard(): Promise<readonly string[]> {
    const answer = await host().ipc.invoke(IPC_CHANNELS.GET_LOG_CONTENT, this.serverId);
    const { content, phrases = {} } = answer;
    for (const [text, phrase] of Object.entries(phrases)) this.#phrases.set(text, phrase);
    const told = content.flatMap(splitLines);
    return [...told, ...saidSince(told, this.#pending)];
  }

  #endReading(
    reading: symbol,
    content: string,
    { truncated = false, lineCount = 0 }: { readonly truncated?: boolean; readonly lineCount?: number } = {},
    heard: readonly string[] = this.#pending,
  ): void {
    if (this.#reading !== reading) return;
    this.#reading = undefined;
    const texts = content ? splitLines(content) : [];
    const all = withHeardLines(texts, heard);
    const kept = all.slice(-MAX_LOG_LINES);
    this.#nextIndex = Math.max(texts.length, lineCount) + all.length - texts.length;
    const first = this.#nextIndex - kept.length;
    const lines = kept.map((text, place) => this.#parse(text, first + place));
    this.#pending = [];
    this.#latest = lines;
    this.store.setState({ lines, isTooLarge: truncated, isLoading: false });
    this.#analyze();
  }

  #followTail(): void {
    if (this.#endTail) return;
    const { ipc } = host();
    const end = ipc.on(IPC_CHANNELS.SERVER_CONSOLE_OUTPUT, (output) => {
      if (output?.serverId !== this.serverId) return;
      if ('cleared' in output) this.clear();
      else {
        if (output.phrase) this.#phrases.set(output.message, output.phrase);
        this.#hear(output.message);
      }
    });
    const tell = (channel: typeof IPC_CHANNELS.SUBSCRIBE_LOGS | typeof IPC_CHANNELS.UNSUBSCRIBE_LOGS) =>
      void ipc.invoke(channel, this.serverId).catch(() => {});
    tell(IPC_CHANNELS.SUBSCRIBE_LOGS);
    this.#endTail = () => {
      end();
      tell(IPC_CHANNELS.UNSUBSCRIBE_LOGS);
    };
  }

  #stopTail(): void {
    this.#endTail?.();
    this.#endTail = undefined;
  }

  #hear(message: string): void {
    for (const line of splitLines(message)) this.#pending.push(line);
    // What is heard while the log is read may stand in it already.
    if (!this.#reading) this.#flushTimer ??= setTimeout(() => this.#flush(), LOG_FLUSH_INTERVAL_MS);
  }

  #flush(): void {
    clearTimeout(this.#flushTimer);
    this.#flushTimer = undefined;
    const texts = this.#pending;
    if (!texts.length) return;
    this.#pending = [];
    this.#hold(texts);
    this.#linesSinceAnalysis += texts.length;
    if (this.#linesSinceAnalysis >= ANALYSIS_LINE_THRESHOLD) this.#analyze();
    else this.#analysisTimer ??= setTimeout(() => this.#analyze(), ANALYSIS_DEBOUNCE_MS);
  }

  #hold(texts: readonly string[]): void {
    const first = this.#nextIndex;
    this.#nextIndex += texts.length;
    const skipped = Math.max(0, texts.length - MAX_LOG_LINES);
    const added = texts.slice(skipped).map((text, place) => this.#parse(text, first + skipped + place));
    this.#latest = [...this.#latest, ...added].slice(-MAX_LOG_LINES);
    const { isFollowing, lines } = this.store.getState();
    if (isFollowing) this.store.setState({ lines: this.#latest });
    // Whoever reads finds below it what comes meanwhile, up to a flood that nobody would read.
    else if (lines.at(-1)?.index === first - 1 && lines.length + added.length <= 2 * MAX_LOG_LINES) {
      this.store.setState({ lines: [...lines, ...added] });
    }
  }

  #parse(text: string, index: number): LogLine {
    const phrase = this.#phrases.get(text);
    if (!phrase) return parseLogLine(text, index);
    return parseLogLine('failure' in phrase ? failureText(phrase) : stageText(phrase), index);
  }

  #analyze(): void {
    clearTimeout(this.#analysisTimer);
    this.#analysisTimer = undefined;
    this.#linesSinceAnalysis = 0;
    const { selectedFile, insights } = this.store.getState();
    const found = analyzeLogs(this.#latest, this.serverType, selectedFile);
    if (!isSameData(found, insights)) this.store.setState({ insights: found });
  }

  #forgetPending(): void {
    clearTimeout(this.#flushTimer);
    clearTimeout(this.#analysisTimer);
    this.#flushTimer = undefined;
    this.#analysisTimer = undefined;
    this.#linesSinceAnalysis = 0;
    this.#pending = [];
  }
}
