/* Parsers for the output of Windows tools. */

const ROW = /^"?\d{1,2}\/\d{1,2}\/\d{4}\s+\d{1,2}:/;

/** Joins the output of `typeperf` into rows, since long rows are broken. A row is complete when the next one begins. */
export class TypeperfRows {
  #text = '';
  #row: string | undefined;

  /** Returns the rows that this piece completes. */
  take(piece: string): string[] {
    const lines = (this.#text + piece).split(/\r?\n/);
    this.#text = lines.pop() ?? '';
    const whole: string[] = [];
    for (const line of lines) {
      if (ROW.test(line)) {
        if (this.#row) whole.push(this.#row);
        this.#row = line;
      } else if (this.#row) {
        this.#row += `,${line}`; // an additional empty value is harmless
      }
    }
    return whole;
  }
}

export interface CounterReading {
  /** Percent of all processors together. */
  readonly cpuUsage: number;
  /** In whole megabytes. */
  readonly memoryUsage: number;
}

/**
 * Finds one process in a row. After the time, a row contains the ids of several processes, then the processor time of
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
