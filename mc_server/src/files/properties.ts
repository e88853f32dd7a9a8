import { readServerPropertiesIn, writeServerPropertiesIn } from '#node/game-text';
import { SerialQueue } from '#node/serial-queue';
import { type PropertyValue, withProperties } from '#shared/rules/server-properties';
import { config } from '../configuration';

/** Each change starts from the result of the previous one. */
const changes = new SerialQueue();

export const readServerProperties = (): Promise<string> => readServerPropertiesIn(config().serverDir);

/** Writes the result of `change`, unless the text stays the same. */
export const changeServerProperties = (change: (text: string) => string): Promise<void> =>
  changes.run(async () => {
    const text = await readServerProperties();
    const changed = change(text);
    if (changed !== text) await writeServerPropertiesIn(config().serverDir, changed);
  });

/** Sets properties and keeps all other lines unchanged. */
export const updateServerProperties = (updates: Readonly<Record<string, PropertyValue>>): Promise<void> =>
  changeServerProperties((text) => withProperties(text, updates));

const CONTROLS: Readonly<Record<string, string>> = { n: '\n', r: '\r', t: '\t', f: '\f' };

/** The value as the game reads it. The game itself writes more backslashes than other programs. */
export const readPropertyValue = (written: string): string =>
  written
    .replace(/\\(u[\da-f]{4}|.)/gi, (_, escaped: string) =>
      escaped.length > 1
        ? String.fromCharCode(Number.parseInt(escaped.slice(1), 16))
        : (CONTROLS[escaped] ?? escaped),
    )
    .trim();

/** The key and the written value of a line; undefined for comments and blank lines. */
function splitPropertyLine(line: string): readonly [key: string, written: string] | undefined {
  const separator = line.search(/[=:]/);
  if (separator < 0 || line.trimStart().startsWith('#')) return undefined;
  return [line.slice(0, separator).trim(), line.slice(separator + 1)];
}

/** The properties as the game reads them: the last value of a repeated key counts. */
export function parsePropertiesText(text: string): ReadonlyMap<string, string> {
  const values = new Map<string, string>();
  for (const line of text.split(/\r?\n/)) {
    const [key, written = ''] = splitPropertyLine(line) ?? [];
    if (key !== undefined) values.set(key, readPropertyValue(written));
  }
  return values;
}

/** A property of this server, or undefined when the file cannot be read. */
export const readServerProperty = async (key: string): Promise<string | undefined> =>
  parsePropertiesText(await readServerProperties().catch(() => '')).get(key);

/** The port of this server, or the game's default port. */
export async function readServerPort(): Promise<number> {
  const port = Number.parseInt((await readServerProperty('server-port')) ?? '', 10);
  return port > 0 ? port : 25565;
}
