import { open, stat } from 'node:fs/promises';
import { SingleFlight } from '#node/single-flight';
import { redactText } from '../../app/redaction';

const MAX_LINES = 20;
const LOOK_MS = 250;
/** More than this at once is not read: only the latest counts. */
const MAX_BYTES = 64 * 1024;

/** The last things that the agent said, for reports. */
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

/** Hears of the lines that a program adds to its log from now on, until after the last look of `end`. */
export function followLog(
  path: string,
  onLine: (line: string) => void,
): { readonly end: () => Promise<void> } {
  let at: number | undefined;
  let rest = '';
  const readOn = async () => {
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
  const looks = new SingleFlight<string, void>();
  const look = () => looks.run(path, readOn).catch(() => {}); // the next look may see more
  void look();
  const timer = setInterval(look, LOOK_MS).unref();
  const end = async () => {
    clearInterval(timer);
    await look(); // one that is under way may have read too early
    await look();
  };
  return { end };
}
