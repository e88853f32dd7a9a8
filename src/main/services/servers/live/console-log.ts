import { Listeners } from '#node/listeners';
import { FAILURES, type Failure } from '#shared/texts/failures';
import { formatPhrase } from '#shared/texts/phrase';
import type { ConsolePhrase } from '#shared/types/contract/servers/live';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle, sendToWindow } from '../../../channels';
import { WindowSubscriptions } from './window-subscriptions';

const MAX_LOG_LINES = 200;

interface ConsoleLine {
  readonly text: string;
  readonly phrase?: ConsolePhrase;
}

const serverLogCache = new Map<string, ConsoleLine[]>();
const logLineListeners = new Map<string, Listeners<[line: string]>>();
const logSubscribers = new WindowSubscriptions();

/** Adds a console message to the log, and sends it to the windows. */
export function addLogLineToCache(serverId: string, line: string, phrase?: ConsolePhrase): void {
  const lines = serverLogCache.get(serverId) ?? [];
  serverLogCache.set(serverId, lines);
  lines.push({ text: line, phrase });
  if (lines.length > MAX_LOG_LINES) lines.shift();

  logLineListeners.get(serverId)?.tell(line);
  for (const window of logSubscribers.windows(serverId)) {
    sendToWindow(window, IPC_CHANNELS.SERVER_CONSOLE_OUTPUT, { serverId, message: line, phrase });
  }
}

export const showWarningInConsole = (serverId: string, failure: Failure): void =>
  addLogLineToCache(serverId, formatPhrase(FAILURES, failure), { failure });

/** Calls the listener for each new line of a server. The returned function unsubscribes. */
export function addLogLineListener(serverId: string, listener: (line: string) => void): () => void {
  const listeners = logLineListeners.get(serverId) ?? new Listeners('LogTailing');
  logLineListeners.set(serverId, listeners);
  listeners.add(listener);
  return () => {
    listeners.remove(listener);
    if (!listeners.any && logLineListeners.get(serverId) === listeners) logLineListeners.delete(serverId);
  };
}

/** The last console lines of a server, also of a stopped one. */
export const getConsoleLines = (serverId: string): readonly ConsoleLine[] =>
  serverLogCache.get(serverId) ?? [];

/** The texts of these lines. */
export const getLogCacheForServer = (serverId: string): readonly string[] =>
  getConsoleLines(serverId).map(({ text }) => text);

const phrasesOf = (serverId: string): Readonly<Record<string, ConsolePhrase>> =>
  Object.fromEntries(
    getConsoleLines(serverId).flatMap(({ text, phrase }) => (phrase ? [[text, phrase]] : [])),
  );

/** Restores the console lines from an earlier run of the application, unless there are newer ones. */
export function restoreLogCache(serverId: string, lines: readonly string[]): void {
  if (serverLogCache.has(serverId)) return;
  serverLogCache.set(
    serverId,
    lines.map((text) => ({ text })),
  );
}

/** Clears the console for a new run. */
export function clearLogCacheForServer(serverId: string): void {
  serverLogCache.delete(serverId);
  for (const window of logSubscribers.windows(serverId)) {
    sendToWindow(window, IPC_CHANNELS.SERVER_CONSOLE_OUTPUT, { serverId, cleared: true });
  }
}

export function registerConsoleChannels(): void {
  handle(IPC_CHANNELS.SUBSCRIBE_LOGS, ({ window }, serverId) => {
    if (!serverId) return { ok: false, error: 'no-server-id' };
    logSubscribers.add(serverId, window);
    return { ok: true };
  });
  handle(IPC_CHANNELS.UNSUBSCRIBE_LOGS, ({ window }, serverId) => {
    if (!serverId) return { ok: false, error: 'no-server-id' };
    logSubscribers.remove(serverId, window);
    return { ok: true };
  });
  handle(IPC_CHANNELS.GET_LOG_CONTENT, (_event, serverId) =>
    serverId
      ? { success: true, content: getLogCacheForServer(serverId), phrases: phrasesOf(serverId) }
      : { success: false, error: 'No server ID provided', content: [] },
  );
}
