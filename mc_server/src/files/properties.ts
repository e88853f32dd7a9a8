import { readServerPropertiesIn, writeServerPropertiesIn } from '#node/game-text';
import { SerialQueue } from '#node/serial-queue';
import {
  type PropertyValue,
  parseServerPropertiesRobust,
  withProperties,
} from '#shared/rules/server-properties';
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
export const updateServerProperties = (
  updates: Readonly<Record<string, PropertyValue>>,
  serverType?: string,
): Promise<void> => changeServerProperties((text) => withProperties(text, updates, serverType));

/** The properties as the game reads them, without blanks around the values. */
export const parsePropertiesText = (text: string, serverType?: string): ReadonlyMap<string, string> =>
  new Map(
    parseServerPropertiesRobust(text, serverType).lines.flatMap((line) =>
      line.type === 'property' ? [[line.key, line.text.trim()]] : [],
    ),
  );

/** A property of this server, or undefined when the file cannot be read. */
export const readServerProperty = async (key: string): Promise<string | undefined> =>
  parsePropertiesText(await readServerProperties().catch(() => '')).get(key);

/** The port of this server, or the game's default port. */
export async function readServerPort(): Promise<number> {
  const port = Number.parseInt((await readServerProperty('server-port')) ?? '', 10);
  return port > 0 ? port : 25565;
}
