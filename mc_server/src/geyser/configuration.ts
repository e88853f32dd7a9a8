import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Document } from 'yaml';
import { codeOf } from '#node/errors';
import { replaceFile } from '#node/safe-file';
import { services } from '#node/services';
import { SERVER_KINDS } from '#shared/rules/server-kinds';
import {
  parseServerPropertiesRobust,
  serializeServerPropertiesRobust,
  updateServerPropertiesRobust,
} from '#shared/rules/server-properties';
import { config } from '../configuration';
import { changeServerProperties, readServerPort, recordFileWrite } from '../files';
import { configPathOf, detectInstalledGeyser, flavourOf, hasFloodgate } from './flavours';
import { moddedGeyserConfig, paperGeyserConfig } from './templates';

type Setting = readonly [path: readonly string[], value: string | number | boolean];

/** Sets values in a document, whose comments and other values stay. Answers whether one of them was another. */
async function apply(document: Document, settings: readonly Setting[]): Promise<boolean> {
  const { isMap } = await import('./yaml');
  const changes = settings.filter(([path, value]) => document.getIn(path) !== value);
  for (const [path, value] of changes) {
    for (let depth = 1; depth < path.length; depth++) {
      const parent = path.slice(0, depth);
      if (!isMap(document.getIn(parent, true))) document.setIn(parent, document.createNode({}));
    }
    document.setIn(path, value);
  }
  return changes.length > 0;
}

async function parse(text: string): Promise<Document> {
  const document = (await import('./yaml')).parseDocument(text);
  if (document.errors[0]) throw document.errors[0];
  return document;
}

async function write(relPath: string, document: Document | string): Promise<void> {
  const text = typeof document === 'string' ? document : document.toString({ lineWidth: 0 });
  await replaceFile(join(config().serverDir, relPath), text);
  await recordFileWrite({ relPath });
}

/** Undefined when there is none. */
async function readConfig(relPath: string): Promise<string | undefined> {
  try {
    return await readFile(join(config().serverDir, relPath), 'utf8');
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return undefined;
    throw error;
  }
}

const authType = (value: 'floodgate' | 'online'): readonly Setting[] => [
  [['java', 'auth-type'], value],
  [['remote', 'auth-type'], value],
];

/** Games call over TCP, as the Java server is called: the two cannot share a port. */
function bedrockPortFor(javaPort: number, present?: unknown): number {
  const { usualPort } = SERVER_KINDS.bedrock;
  const wanted = Number(present) > 0 ? Number(present) : usualPort;
  if (wanted !== javaPort) return wanted;
  return javaPort === usualPort ? usualPort + 1 : usualPort;
}

/** What lets the games of today in, which speak nothing but NetherNet and call this server itself. */
const bedrockSettings = (port: number): readonly Setting[] => [
  [['bedrock', 'port'], port],
  [['bedrock', 'clone-remote-port'], false],
  [['bedrock', 'transport'], 'nethernet'],
  [['bedrock', 'signaling', 'mode'], 'builtin'],
];

/** The configuration of a Paper server that gets Geyser. One that is there from before keeps its other settings. */
export async function writePaperGeyserConfig(javaPort: number): Promise<void> {
  const relPath = configPathOf('paper');
  const template = () => parse(paperGeyserConfig(services().webDomain));
  const present = await readConfig(relPath);
  const document = present === undefined ? await template() : await parse(present).catch(template);
  await apply(document, [
    ...bedrockSettings(bedrockPortFor(javaPort, document.getIn(['bedrock', 'port']))),
    [['remote', 'port'], javaPort],
    ...authType('floodgate'),
  ]);
  await write(relPath, document);
}

/** Brings the ports in Geyser's configuration in line with the server's. Returns the one for Bedrock players. */
export async function placeGeyser(serverType: unknown, bedrockPort?: number): Promise<number | undefined> {
  const flavour = await detectInstalledGeyser(serverType);
  const relPath = flavour && configPathOf(flavour);
  const text = relPath && (await readConfig(relPath));
  if (!text) return undefined;
  const document = await parse(text);
  if (document.getIn(['bedrock', 'clone-remote-port']) === true) return undefined; // it shares the server's port
  const javaPort = await readServerPort();
  const port = bedrockPortFor(javaPort, bedrockPort ?? document.getIn(['bedrock', 'port']));
  const isChanged = await apply(document, [
    [['bedrock', 'port'], port],
    ...(flavour === 'paper' ? [[['remote', 'port'], javaPort] as const] : []), // as a mod it runs inside the server
  ]);
  if (isChanged) await write(relPath, document);
  return port;
}

/** Bedrock players cannot sign their messages, and a server that asks for that keeps them from chatting. */
export const letBedrockPlayersChat = (): Promise<void> =>
  changeServerProperties((text) => {
    const present = parseServerPropertiesRobust(text);
    if (present.properties['enforce-secure-profile'] === false) return text;
    return serializeServerPropertiesRobust(
      updateServerPropertiesRobust(present, { 'enforce-secure-profile': false }),
    );
  });

/** Gives Geyser on Fabric or NeoForge a configuration before it makes its own. */
export async function ensureModdedGeyserConfig(serverType: unknown): Promise<void> {
  const flavour = await detectInstalledGeyser(serverType);
  if (!flavour || flavour === 'paper') return;
  const relPath = configPathOf(flavour);
  if (existsSync(join(config().serverDir, relPath))) return;
  const document = await parse(moddedGeyserConfig(services().webDomain));
  await apply(document, bedrockSettings(bedrockPortFor(await readServerPort())));
  await write(relPath, document);
}

interface ContentLists {
  readonly selectedPlugins?: unknown;
  readonly required_mods?: unknown;
}

const FIELDS = ['slug', 'projectId', 'fileName', 'name', 'modName', 'id'];

/** Whether a list has Floodgate on it, and not switched off. */
const namesFloodgate = (list: unknown): boolean =>
  Array.isArray(list) &&
  list.some(
    (row) => row && row.enabled !== false && /floodgate/i.test(FIELDS.map((field) => row[field]).join(' ')),
  );

/**
 * Has Geyser sign players in as the server can: through Floodgate where that is wanted or installed. Geyser refuses to
 * start when it is told of one that is not there.
 */
export async function patchGeyserAuthType(
  serverType: unknown,
  { selectedPlugins, required_mods }: ContentLists,
): Promise<void> {
  const flavour = flavourOf(serverType);
  const relPath = flavour && configPathOf(flavour);
  const text = relPath && (await readConfig(relPath));
  if (!text) return;
  const hasIt =
    namesFloodgate(selectedPlugins) || namesFloodgate(required_mods) || (await hasFloodgate(flavour));
  const document = await parse(text);
  if (await apply(document, authType(hasIt ? 'floodgate' : 'online'))) await write(relPath, document);
}
