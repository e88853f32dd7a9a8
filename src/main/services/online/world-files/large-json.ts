import { setImmediate as pause } from 'node:timers/promises';

/*
 * Reads and writes the JSON of worlds with many thousands of files in steps, so that the host process stays responsive.
 * The text has one line for each step and is valid JSON as a whole.
 */

/** Entries in each step, which takes a few milliseconds. */
const STEP = 2000;

const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null;

function isLarge(value: unknown): value is Record<string, unknown> {
  if (!isObject(value)) return false;
  const keys = Object.keys(value);
  return keys.length > STEP || keys.some((key) => isLarge(value[key]));
}

export async function stringifyInSteps(value: unknown): Promise<string> {
  const lines: string[] = [];
  await addLines(value, '', lines);
  return lines.join('\n');
}

async function addLines(value: unknown, name: string, lines: string[]): Promise<void> {
  if (!isLarge(value)) {
    lines.push(name + JSON.stringify(value));
    return;
  }
  const isList = Array.isArray(value);
  const keys = Object.keys(value).filter((key) => value[key] !== undefined);
  const hasLargeEntries = keys.length <= STEP;
  const step = hasLargeEntries ? 1 : STEP;
  lines.push(name + (isList ? '[' : '{'));
  for (let start = 0; start < keys.length; start += step) {
    const some = keys.slice(start, start + step);
    if (hasLargeEntries) {
      for (const key of some) await addLines(value[key], isList ? '' : `${JSON.stringify(key)}:`, lines);
    } else {
      const entries = some.map((key) => [key, value[key]] as const);
      const part = isList ? entries.map(([, entry]) => entry) : Object.fromEntries(entries);
      lines.push(JSON.stringify(part).slice(1, -1));
      await pause();
    }
    if (start + step < keys.length) lines.push(`${lines.pop()},`);
  }
  lines.push(isList ? ']' : '}');
}

/** Parses any JSON, and text from `stringifyInSteps` in steps. */
export async function parseInSteps(text: string): Promise<unknown> {
  if (!/^[[{]\n\S/.test(text)) return JSON.parse(text);
  const lines = text.split('\n');
  let next = 0;
  const parseRest = async (isList: boolean): Promise<unknown> => {
    const list: unknown[] = [];
    const record: Record<string, unknown> = {};
    for (;;) {
      const line = lines[next++];
      if (line === undefined) throw new SyntaxError('The text ends too early');
      if (/^[\]}],?$/.test(line)) return isList ? list : record;
      if (/[[{]$/.test(line)) {
        const inner = await parseRest(line.endsWith('['));
        if (isList) list.push(inner);
        else record[JSON.parse(line.slice(0, -2))] = inner;
        continue;
      }
      const part = line.endsWith(',') ? line.slice(0, -1) : line;
      if (isList) list.push(...JSON.parse(`[${part}]`));
      else Object.assign(record, JSON.parse(`{${part}}`));
      await pause();
    }
  };
  next = 1;
  return parseRest(text.startsWith('['));
}
