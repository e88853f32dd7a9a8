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
import { analyzeLogs, type LogInsight } from './log-insights';
import { type LogLine, parseLogLine } from './log-parser';
import { linesSince, mergeConsoleLines } from './merge-console-lines';

export const CURRENT_LOG = 'latest.log';

interface ConsoleState {
  readonly files: readonly ServerLogFile[];
  /** The name of a log file; that of the current log means the live console. */
  readonly selectedFile: string;
  /** The last lines of the selected file or of the console. */
  readonly lines: readonly LogLine[];
  /**
   * The user is at the end of the console. Anywhere else, the lines that they are reading are not removed.
   */
  readonly isFollowing: boolean;
  readonly insights: readonly LogInsight[];
  /** The file is so large that only its last part was read. */
  readonly isTooLarge: boolean;
  readonly isLoading: boolean;
}

const EMPTY = {
  lines: [],
  insights: [],
  isTooLarge: false,
  isFollowing: true,
} satisfies Partial<ConsoleState>;

/** Text after the last line break is a line too, unless it is empty. */
function splitLines(text: string): readonly string[] {
  const lines = text.split(/\r?\n/);
  return lines.length > 1 && lines.at(-1) === '' ? lines.slice(0, -1) : lines;
}

/** The console view of a server, from opening to closing: the live output, or one of the log files. */
export class ConsoleSession {
  readonly store = createStore<ConsoleState>()(() => ({
    ...EMPTY,
    files: [],
    selectedFile: CURRENT_LOG,
    isLoading: true,
  }));

  /** The latest lines up to the limit, while the user may be reading older ones. */
  #latest: readonly LogLine[] = [];
  /** Received lines that are not shown yet. */
  #pending: string[] = [];
  /** Translatable lines by their original text. Lines are compared in the original and shown translated. */
  readonly #phrases = new Map<string, ConsolePhrase>();
  #nextIndex = 0;
  #linesSinceAnalysis = 0;
  #flushTimer: ReturnType<typeof setTimeout> | undefined;
  #analysisTimer: ReturnType<typeof setTimeout> | undefined;
  /** The current read. A newer read, or a restart of the server, replaces it. */
  #reading: symbol | undefined;
  #endTail: (() => void) | undefined;

  constructor(
    private readonly serverId: string,
    private readonly serverType: string | undefined,
  ) {}

  /** Follows the console and loads its earlier output. The returned function closes the session. */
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

  /** Resolves with undefined when the files cannot be listed. */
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

  /** Clears the live console; the log file stays. */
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

  /** Adds a message of the application itself. */
  note(text: string): void {
    this.#addLines([text]);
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
    else if (files && !first) this.#endReading(reading, '', {}, await this.#allConsoleLines());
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
      const consoleLines = file === CURRENT_LOG ? await this.#allConsoleLines() : [];
      this.#endReading(reading, answer.content, answer, consoleLines);
    } catch (error) {
      if (this.#reading !== reading) return;
      this.#endReading(reading, '');
      toastFailure(t('dashboard:logs.failedToReadFile'), error);
    }
  }

  /** The last console lines. Some servers write no log file, and none writes everything to it. */
  async #allConsoleLines(): Promise<readonly string[]> {
    const answer = await host().ipc.invoke(IPC_CHANNELS.GET_LOG_CONTENT, this.serverId);
    const { content, phrases = {} } = answer;
    for (const [text, phrase] of Object.entries(phrases)) this.#phrases.set(text, phrase);
    const earlierLines = content.flatMap(splitLines);
    return [...earlierLines, ...linesSince(earlierLines, this.#pending)];
  }

  #endReading(
    reading: symbol,
    content: string,
    { truncated = false, lineCount = 0 }: { readonly truncated?: boolean; readonly lineCount?: number } = {},
    consoleLines: readonly string[] = this.#pending,
  ): void {
    if (this.#reading !== reading) return;
    this.#reading = undefined;
    const texts = content ? splitLines(content) : [];
    const all = mergeConsoleLines(texts, consoleLines);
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
        this.#receive(output.message);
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

  #receive(message: string): void {
    for (const line of splitLines(message)) this.#pending.push(line);
    // New output during a read may already be in the log, so it waits for the read.
    if (!this.#reading) this.#flushTimer ??= setTimeout(() => this.#flush(), LOG_FLUSH_INTERVAL_MS);
  }

  #flush(): void {
    clearTimeout(this.#flushTimer);
    this.#flushTimer = undefined;
    const texts = this.#pending;
    if (!texts.length) return;
    this.#pending = [];
    this.#addLines(texts);
    this.#linesSinceAnalysis += texts.length;
    if (this.#linesSinceAnalysis >= ANALYSIS_LINE_THRESHOLD) this.#analyze();
    else this.#analysisTimer ??= setTimeout(() => this.#analyze(), ANALYSIS_DEBOUNCE_MS);
  }

  #addLines(texts: readonly string[]): void {
    const first = this.#nextIndex;
    this.#nextIndex += texts.length;
    const skipped = Math.max(0, texts.length - MAX_LOG_LINES);
    const added = texts.slice(skipped).map((text, place) => this.#parse(text, first + skipped + place));
    this.#latest = [...this.#latest, ...added].slice(-MAX_LOG_LINES);
    const { isFollowing, lines } = this.store.getState();
    if (isFollowing) this.store.setState({ lines: this.#latest });
    // While the user reads older lines, new ones are added below, up to twice the limit.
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
    const newInsights = analyzeLogs(this.#latest, this.serverType, selectedFile);
    if (!isSameData(newInsights, insights)) this.store.setState({ insights: newInsights });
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
