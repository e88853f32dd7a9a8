import { open, stat } from 'node:fs/promises';
import { SingleFlight } from '#node/single-flight';
import { redactText } from '../../app/redaction';

const MAX_LINES = 20;
const POLL_MS = 250;
/** When more was added at once, only the end is read. */
const MAX_BYTES = 64 * 1024;

/** The last lines of the agent's output, for support reports. */
export class AgentLog {
  #lines: readonly string[] = [];

  add(text: string): void {
    const line = `[${new Date().toISOString()}] ${redactText(text)}`;
    this.#lines = [...this.#lines, line].slice(-MAX_LINES);
  }

  get lines(): readonly string[] {
    return this.#lines;
  }
}

/** Calls `onLine` with each line that a program adds to its log, until `end` resolves. */
export function followLog(
  path: string,
  onLine: (line: string) => void,
): { readonly end: () => Promise<void> } {
  let at: number | undefined;
  let rest = '';
  const readNewLines = async () => {
    const { size } = await stat(path).catch(() => ({ size: 0 }));
    const from = at === undefined ? size : size < at ? 0 : Math.max(at, size - MAX_BYTES);
    at = size;
    if (from === size) return;
    const file = await open(path, 'r');
    try {
      const { buffer, bytesRead } = await file.read(Buffer.alloc(size - from), 0, size - from, from);
      const lines = (rest + buffer.toString('utf8', 0, bytesRead)).split(/\r?\n/);
      rest = lines.pop() ?? '';
      for (const line of lines) if (line.trim()) onLine(line.trim());
    } finally {
      await file.close();
    }
  };
  const reads = new SingleFlight<string, void>();
  const poll = () => reads.run(path, readNewLines).catch(() => {}); // the next read tries again
  void poll();
  const timer = setInterval(poll, POLL_MS).unref();
  const end = async () => {
    clearInterval(timer);
    await poll(); // a read in progress may have missed the last lines
    await poll();
  };
  return { end };
}
