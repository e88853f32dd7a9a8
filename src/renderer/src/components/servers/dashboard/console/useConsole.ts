/*
 * Joins the parts of a server's console into one object for its views. A ConsoleSession keeps the
 * files and lines in a store, to which the hook subscribes. The lines are grouped into entries,
 * which then pass the level filter and the search, and useLogWindow makes the displayed rows from
 * what is left. Copying and the found count therefore follow the filters, while the download and
 * the level counts use what was there before filtering. Selecting, clearing and following go back
 * to the session instead of changing React state here.
 */
import { useEffect, useMemo, useRef, useState } from 'react';
import { toast } from 'sonner';
import { useStore } from 'zustand';
import { useLiveStatus, useServerInfo } from '../../../../hooks/server-hooks';
import { useAnnouncedCount } from '../../../../hooks/useAnnouncedCount';
import { useFolderReturns } from '../../../../hooks/useFolderReturns';
import { useRegisterShortcut } from '../../../../hooks/useRegisterShortcut';
import { useStableCallback } from '../../../../hooks/useStableCallback';
import { toastFailure } from '../../../../lib/failure-text';
import { host } from '../../../../lib/host';
import { useTranslation } from '../../../../locales/useTranslation';
import { ConsoleSession, CURRENT_LOG } from './console-session';
import { countLevels, filterEntries, type LevelFilter, linesOf } from './log-filter';
import { groupStackTraces, type LogEntry } from './log-parser';
import { useAnnouncedAnswer } from './useAnnouncedAnswer';
import { useCommandLine } from './useCommandLine';
import { useLogWindow } from './useLogWindow';

/**
 * Clicks a link that is never added to the page. The object URL keeps the text in memory until it
 * is revoked, hence the timer.
 */
function saveAs(fileName: string, text: string): void {
  const url = URL.createObjectURL(new Blob([text], { type: 'text/plain;charset=utf-8' }));
  const link = document.createElement('a');
  link.href = url;
  link.download = fileName;
  link.click();
  // The browser has started the download by then.
  setTimeout(() => URL.revokeObjectURL(url), 10_000);
}

/** Falls back to the host's clipboard, because a page without the focus may not write to its own. */
const writeToClipboard = (text: string) =>
  navigator.clipboard.writeText(text).then(
    () => ({ success: true }) as const,
    () => host().clipboard.writeText(text),
  );

/** The state and actions of a server's console, shared by all its views. */
export function useConsole(serverId: string) {
  const { t } = useTranslation('dashboard');
  const serverType = useServerInfo(serverId, (server) => server.serverType);
  const status = useLiveStatus(serverId, (live) => live.status);
  // A change of server or type builds a new session. The effect below returns the result of open
  // to React as its cleanup, which runs before the next session is opened.
  const session = useMemo(() => new ConsoleSession(serverId, serverType), [serverId, serverType]);
  const folderReturns = useFolderReturns(serverId);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the logs of a folder that is back are read again.
  useEffect(() => session.open(), [session, folderReturns]);
  const { files, selectedFile, lines, insights, isLoading, isFollowing, isTooLarge } = useStore(
    session.store,
  );
  // A file that is too large takes precedence. Otherwise the index of the first line tells whether
  // earlier ones were dropped: 300 gives 'lines', while 0 or an empty log gives undefined.
  const cutBy = isTooLarge ? 'size' : lines[0]?.index ? 'lines' : undefined;

  const isLive = selectedFile === CURRENT_LOG;
  // A report that is missing in the list is recognised by its name.
  const isCrashReport =
    files.find(({ name }) => name === selectedFile)?.category === 'crash-report' ||
    /^(?:crash-|hs_err_)/.test(selectedFile);
  // Without this, the views get no command line at all, so an older file never offers one, even
  // while the server is online.
  const canSend = isLive && (status === 'online' || status === 'starting');

  const [filter, setFilter] = useState<LevelFilter>('all');
  // Undefined means that the search is closed, and an empty string that it is open without text.
  // Code that tests for an open search must compare with undefined, because both values are falsy.
  const [search, setSearch] = useState<string>();
  // In a crash report each line becomes an entry with an empty stack, so none of it is folded
  // away.
  const entries = useMemo<readonly LogEntry[]>(
    () => (isCrashReport ? lines.map((line) => ({ line, stack: [] })) : groupStackTraces(lines)),
    [lines, isCrashReport],
  );
  // Counted before filtering, so the numbers do not depend on the chosen level or the search text.
  const counts = useMemo(() => countLevels(entries), [entries]);
  const shownEntries = useMemo(() => filterEntries(entries, filter, search ?? ''), [entries, filter, search]);
  const log = useLogWindow({ file: selectedFile, isLive, isFollowing, entries: shownEntries, cutBy });
  const announceAnswer = useAnnouncedAnswer(lines, status);
  const commandLine = useCommandLine(serverId, (text) => session.note(text), announceAnswer);
  useAnnouncedCount(search, shownEntries.length);

  /** The search field of the front view. The covered view has none. */
  const searchInput = useRef<HTMLInputElement>(null);
  const commandInput = useRef<HTMLInputElement>(null);
  const closeSearch = useStableCallback(() => setSearch(undefined));
  // Closing drops the text, so the next opening starts with an empty search.
  const toggleSearch = useStableCallback(() => setSearch(search === undefined ? '' : undefined));
  useRegisterShortcut('console.search', toggleSearch, 'console');
  useRegisterShortcut('console.clear', () => session.clear(), 'console');
  useRegisterShortcut('console.focus-input', () => commandInput.current?.select(), 'console');

  const copy = useStableCallback(async () => {
    const copied = linesOf(shownEntries);
    const answer = await writeToClipboard(copied.join('\n'));
    if (answer.success) {
      toast.success(t('logs.copiedToClipboard'), {
        description: t('logs.copiedLinesDesc', { count: copied.length }),
      });
    } else toastFailure(t('logs.failedToCopy'), answer);
  });
  const download = useStableCallback(() => {
    // The lines are held as plain text, so a file "a.log.gz" is saved as "a.log".
    const file = selectedFile.replace(/\.gz$/, '');
    saveAs(file, lines.map(({ raw }) => raw).join('\n'));
    toast.success(t('logs.downloadedFile'), { description: t('logs.downloadedFileDesc', { file }) });
  });

  return {
    insights,
    isLoading,
    files,
    selectedFile,
    refreshFiles: useStableCallback(() => void session.refreshFiles()),
    select: useStableCallback((file: string) => session.select(file)),
    /** Reads the log files again. */
    reload: useStableCallback(async () => {
      // The list is refreshed before the file is selected again, so the selection meets the new
      // list.
      await session.refreshFiles();
      session.select(selectedFile);
    }),
    showCrashReport: useStableCallback(async (file: string) => {
      if (file === selectedFile) return void toast.info(t('logs.alreadyViewing', { file }));
      await session.refreshFiles();
      session.select(file, 'crash-report');
      toast.success(t('logs.openedCrashReport', { file }));
    }),
    isCrashReport,
    counts,
    filter,
    setFilter,
    search,
    setSearch,
    closeSearch,
    searchInput,
    commandInput,
    foundCount: shownEntries.length,
    log,
    setFollowing: useStableCallback((following: boolean) => session.setFollowing(following)),
    commandLine: canSend ? commandLine : undefined,
    actions: { isSearching: search !== undefined, toggleSearch, isEmpty: lines.length === 0, copy, download },
  };
}

export type Console = ReturnType<typeof useConsole>;
