import type { Readable } from 'node:stream';

/** A longer text without a line break is passed on in pieces. */
const LONGEST_LINE = 64 * 1024;

/**
 * Passes on a program's output as whole lines without line breaks. The text after the last line break is passed on
 * when the output ends, or when the returned function is called, as for a question.
 */
export function readLines(output: Readable, onLine: (line: string) => void): () => void {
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
  output.once('end', finish).once('close', finish); // an interrupted stream emits only "close"
  return finish;
}
