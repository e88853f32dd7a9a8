/*
 * Checks how a raw line is split into level, time and content, and how parsed lines are then
 * grouped into entries with their stack traces. The grouping cases also run the parser, with the
 * place in the array as the index. They compare only the original text.
 */
import { expect, it } from 'vitest';
import { groupStackTraces, type LogLevel, parseLogLine } from './log-parser';

// The level in the prefix comes before words in the message, so "No error" stays info. In
// "[12:34:56 INFO] [main]: an error" the second bracket is read instead of INFO; "main" names no
// level, so the word "error" decides.
it.each<[line: string, level: LogLevel, timestamp: string | undefined, content: string]>([
  ['[12:34:56] [Server thread/INFO]: Done (8.2s)!', 'info', '12:34:56', 'Done (8.2s)!'],
  ['[12:34:56 WARN]: Can’t keep up!', 'warn', '12:34:56', 'Can’t keep up!'],
  ['[05Jan2024 12:34:56.789] [main/INFO] [net.minecraft/]: No error', 'info', '12:34:56', 'No error'],
  ['[2024-01-05 12:34:56:789 INFO] [Server] no error', 'info', '12:34:56', '[Server] no error'],
  ['[07avr.2024 15:42:53.472] [main/WARN] [x.Y/]: Hi', 'warn', '15:42:53', 'Hi'],
  ['[074月2024 15:42:53.472] [main/WARN] [x.Y/]: Hi', 'warn', '15:42:53', 'Hi'],
  ['[12:34:56] [main/DEBUG] (FabricLoader) Loading', 'debug', '12:34:56', '(FabricLoader) Loading'],
  ['2013-07-01 12:34:56 [SEVERE] Gone', 'error', '12:34:56', 'Gone'],
  ['\x1b[32m[12:34:56 INFO]: \x1b[0mHi\x1b[m', 'info', '12:34:56', 'Hi'],
  ['[12:34:56] [main]: Hi', 'other', '12:34:56', 'Hi'],
  ['[12:34:56 INFO] [main]: an error', 'error', '12:34:56', 'an error'],
  ['Listening on 127.0.0.1:25565', 'other', undefined, 'Listening on 127.0.0.1:25565'],
  ['---- Minecraft Crash Report ----', 'error', undefined, '---- Minecraft Crash Report ----'],
  ['\\-- Error: failed', 'other', undefined, '\\-- Error: failed'],
  ['\tat a.b.C.d(C.java:1)', 'error', undefined, '\tat a.b.C.d(C.java:1)'],
  ['java.io.IOException: disk full', 'error', undefined, 'java.io.IOException: disk full'],
  ['WARNING: late', 'warn', undefined, 'WARNING: late'],
  ['errors, pre-error and ERROR_X', 'other', undefined, 'errors, pre-error and ERROR_X'],
  ['  ', 'other', undefined, '  '],
])('reads "%s"', (raw, level, timestamp, content) => {
  // The original text keeps its colour codes, while the content loses them together with the
  // prefix.
  expect(parseLogLine(raw, 7)).toEqual({ index: 7, raw, level, timestamp, content });
});

/** Each entry as its line, followed by its stack trace. */
const grouped = (lines: readonly string[]) =>
  groupStackTraces(lines.map(parseLogLine)).map(({ line, stack }) => [line, ...stack].map(({ raw }) => raw));

// Each form of the time must start a new block, or the line would be lost among those of "plain".
it.each([
  '[12:34:56] [Server thread/ERROR]: A',
  '[05Jan2024 12:34:56.789] [main/ERROR] [x/]: A',
  '[2024-01-05 12:34:56:789 ERROR] A',
  '[074월2024 12:34:56.789] [main/ERROR] [x/]: A',
])('assigns a stack trace to its line: %s', (timed) => {
  const trace = ['java.io.IOException: disk full', '\tat a.b.C.d(C.java:1)', '', '\t... 3 more'];
  // The last frame, "... 3 more", ends the trace, so "after" becomes its own entry. Empty lines
  // are dropped before grouping, hence the filter.
  expect(grouped(['plain', timed, ...trace, 'after', timed])).toEqual([
    ['plain'],
    [timed, ...trace.filter(Boolean)],
    ['after'],
    [timed],
  ]);
});

it('assigns an exception without a stack trace to the line before it', () => {
  const lines = ['[12:34:56 ERROR]: Could not load a.jar', 'org.bukkit.InvalidPluginException: old', 'after'];
  // No frame is found here, so the length of the stack falls back to one line, the exception
  // itself.
  expect(grouped(lines)).toEqual([lines.slice(0, 2), ['after']]);
});

// The message has no time, so its opening words must end the block of the line before it.
it('keeps an uncaught exception as a separate entry', () => {
  const trace = ['Exception in thread "main" java.lang.Error: no', '\tat a.b.C.d(C.java:1)'];
  expect(grouped(['[12:34:56] [Server thread/INFO]: A', ...trace])).toEqual([
    ['[12:34:56] [Server thread/INFO]: A'],
    trace,
  ]);
});

it('stays fast with very long lines', () => {
  const lines = ['[12:34:56] [', 'a.b.', '/', '-', '[', 'Error '].map((part) => part.repeat(100_000));
  const begun = process.cpuUsage();
  // Only the first line begins with a time, so all six share a block. None of the others is a
  // frame or an exception, so each becomes an entry again.
  expect(grouped(lines)).toHaveLength(lines.length);
  expect(process.cpuUsage(begun).user).toBeLessThan(1_000_000); // microseconds, on a busy computer too
});
