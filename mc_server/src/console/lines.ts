import type { Readable } from 'node:stream';

/** More than this without a line break is passed on in pieces. */
const LONGEST_LINE = 64 * 1024;

/**
 * Hands on what a program writes as whole lines, without their line breaks, however its output was cut on the way.
 * What stands after the last line break comes when the output ends.
 */
export function readLines(output: Readable, onLine: (line: string) => void): void {
  let rest = '';
  const take = (chunk: string) => {
    const lines = (rest + chunk).split('\n');
    rest = lines.pop() ?? '';
    for (const line of lines) onLine(line.endsWith('\r') ? line.slice(0, -1) : line);
    if (rest.length < LONGEST_LINE) return;
    onLine(rest);
    rest = '';
  };
  output.setEncoding('utf8').on('data', take);
  const finish = () => {
    if (rest !== '') onLine(rest);
    rest = '';
  };
  output.once('end', finish).once('close', finish); // one that is cut off only closes
}
