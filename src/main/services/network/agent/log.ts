import { open, stat } from 'node:fs/promises';
import { SingleFlight } from '#node/single-flight';
import { redactText } from '../../app/redaction';

const MAX_LINES = 20;
const LOOK_MS = 1000;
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

/** Hears of the lines that a program adds to its log from now on. The returned function ends that. */
export function followLog(path: string, onLine: (line: string) => void): () => void {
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
  const look = () => void looks.run(path, readOn).catch(() => {}); // the next look may see more
  look();
  const timer = setInterval(look, LOOK_MS).unref();
  return () => clearInterval(timer);
}
