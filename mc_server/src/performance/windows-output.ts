/*
 * What the tools of Windows print, made into values.
 */

export interface ListedProcess {
  readonly pid: number;
  readonly parent: number;
  readonly name: string;
}

/** Reads a listing of all processes: name, parent and number, in this order. */
export function parseProcessList(text: string): ListedProcess[] {
  return text.split('\n').flatMap((line) => {
    const [, name, parent, pid] = /^\s*(.*\S)\s+(\d+)\s+(\d+)\s*$/.exec(line) ?? [];
    return name ? [{ name, parent: Number(parent), pid: Number(pid) }] : [];
  });
}

/** The Java furthest below a process: launchers start the game's own as the last one. */
export function findJavaBelow(processes: readonly ListedProcess[], root: number): number | undefined {
  const seen = new Set([root]);
  let level = [root];
  let found: number | undefined;
  while (level.length > 0) {
    const next = processes.filter(({ parent, pid }) => level.includes(parent) && !seen.has(pid));
    found = next.find(({ name }) => /^javaw?(?:\.exe)?$/i.test(name))?.pid ?? found;
    level = next.map(({ pid }) => pid);
    for (const pid of level) seen.add(pid);
  }
  return found;
}

const ROW = /^"?\d{1,2}\/\d{1,2}\/\d{4}\s+\d{1,2}:/;

/** Makes rows of what `typeperf` prints, which breaks long ones. A row is whole when the next one begins. */
export class TypeperfRows {
  #text = '';
  #row: string | undefined;

  /** Answers the rows that this piece completes. */
  take(piece: string): string[] {
    const lines = (this.#text + piece).split(/\r?\n/);
    this.#text = lines.pop() ?? '';
    const whole: string[] = [];
    for (const line of lines) {
      if (ROW.test(line)) {
        if (this.#row) whole.push(this.#row);
        this.#row = line;
      } else if (this.#row) {
        this.#row += `,${line}`; // an empty value more does no harm
      }
    }
    return whole;
  }
}

export interface CounterReading {
  /** Percent of all processors together. */
  readonly cpuUsage: number;
  /** Whole megabytes. */
  readonly memoryUsage: number;
}

/**
 * Finds one process in a row: after the time it holds the numbers of several processes, then the processor time of
 * each, then the memory of each.
 */
export function parseTypeperfRow(row: string, pid: number, processors: number): CounterReading | undefined {
  const values = row
    .split(',')
    .slice(1)
    .map((value) => Number.parseFloat(value.replaceAll('"', '')))
    .filter((value) => !Number.isNaN(value));
  const count = values.length / 3;
  const index = values.slice(0, count).findIndex((value) => Math.round(value) === pid);
  const [cpu, bytes] = [values[count + index], values[2 * count + index]];
  if (!Number.isInteger(count) || index < 0 || cpu === undefined || !bytes) return undefined;
  return {
    cpuUsage: Math.min(100, Math.max(0, cpu / Math.max(1, processors))),
    memoryUsage: Math.round(bytes / 1_048_576),
  };
}
