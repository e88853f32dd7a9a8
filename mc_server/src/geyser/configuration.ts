import { existsSync } from 'node:fs';
import { copyFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Document } from 'yaml';
import { codeOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { readGameText, replaceGameText } from '#node/game-text';
import { services } from '#node/services';
import { SERVER_KINDS } from '#shared/rules/server-kinds';
import type { GeyserConnections, NetherNetTunnel } from '#shared/types/control/geyser';
import { config } from '../configuration';
import { readServerPort, recordFileWrite, updateServerProperties } from '../files';
import { configPathOf, detectInstalledGeyser, flavourOf, type GeyserFlavour, hasFloodgate } from './flavours';
import { clearStaleProvider } from './provider-state';
import { moddedGeyserConfig, paperGeyserConfig, productMotd } from './templates';
import { isTunnelOfOurs, recordTunnel } from './tunnel-note';
import type { Setting } from './yaml';

export async function parseConfig(text: string, relPath: string): Promise<Document> {
  const document = (await import('./yaml')).parseDocument(text);
  const [error] = document.errors;
  if (!error) return document;
  const line = text.slice(0, error.pos[0]).split('\n').length;
  throw new FailureError('geyserConfigUnreadable', {
    file: join(config().serverDir, relPath),
    line: String(line),
  });
}

/** Sets values in a configuration and writes the file if it has changed. `present` is the text of an existing file. */
async function writeSettings(
  relPath: string,
  settings: readonly Setting[],
  text: string,
  present: string | undefined,
): Promise<void> {
  const changed = (await import('./yaml')).changeYaml(text, settings);
  if (changed === present) return;
  await replaceGameText(join(config().serverDir, relPath), changed);
  await recordFileWrite({ relPath });
}

/** Returns undefined when the file does not exist. */
export async function readConfig(relPath: string): Promise<string | undefined> {
  try {
    return await readGameText(join(config().serverDir, relPath));
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return undefined;
    throw error;
  }
}

const authType = (value: 'floodgate' | 'online'): readonly Setting[] => [
  [['java', 'auth-type'], value],
  [['remote', 'auth-type'], value],
];

/** Bedrock games connect over TCP, like Java games, so the two cannot share a port. */
function bedrockPortFor(javaPort: number, present?: unknown): number {
  const { usualPort } = SERVER_KINDS.bedrock;
  const port = Number(present) > 0 ? Number(present) : usualPort;
  if (port !== javaPort) return port;
  return javaPort === usualPort ? usualPort + 1 : usualPort;
}

/**
 * Settings for a direct connection. Current games support only the protocol NetherNet. With the mode "nxs", games find
 * Geyser through an outside service.
 */
const bedrockSettings = (port: number, mode: 'builtin' | 'nxs' = 'builtin'): readonly Setting[] => [
  [['bedrock', 'port'], port],
  [['bedrock', 'clone-remote-port'], false],
  [['bedrock', 'transport'], 'nethernet'],
  [['bedrock', 'signaling', 'mode'], mode],
];

/** Behind a tunnel, games ask the tunnel service for the address. An address here would bypass the tunnel. */
const tunnelSettings = (port: number, { token }: NetherNetTunnel): readonly Setting[] => [
  ...bedrockSettings(port, 'nxs'),
  [['bedrock', 'address'], '0.0.0.0'],
  [['bedrock', 'webrtc-port'], 0],
  [['bedrock', 'advertise-addresses'], undefined],
  [['bedrock', 'signaling', 'advertise-addresses'], undefined],
  [['bedrock', 'signaling', 'nxs', 'endpoint'], services().tunnels.netherNetSignalling],
  ...(token ? [[['bedrock', 'signaling', 'nxs', 'token'], token] as const] : []),
];

const GEYSER_MOTD = ['Geyser', 'Another Geyser server.'];

/** Replaces Geyser's default texts, but not those of the user. */
const motdSettings = (document: Document): readonly Setting[] =>
  Object.entries(productMotd(services().webDomain))
    .map(([key, line]) => [['motd', key], line] as const)
    .filter(([path]) => GEYSER_MOTD.includes(String(document.getIn(path))));

const templateFor = (flavour: GeyserFlavour): string =>
  (flavour === 'paper' ? paperGeyserConfig : moddedGeyserConfig)(services().webDomain);

/** Writes Geyser's configuration for a Paper server. An existing file keeps its other settings. */
export async function writePaperGeyserConfig(javaPort: number): Promise<void> {
  const relPath = configPathOf('paper');
  const present = await readConfig(relPath);
  let text = present ?? templateFor('paper');
  const document = await parseConfig(text, relPath).catch(async () => {
    const path = join(config().serverDir, relPath);
    await copyFile(path, `${path}.unreadable`); // keeps a copy, because the user may have edited the file
    text = templateFor('paper');
    return parseConfig(text, relPath);
  });
  const settings = [
    ...bedrockSettings(bedrockPortFor(javaPort, document.getIn(['bedrock', 'port']))),
    [['remote', 'port'], javaPort] as const,
    ...authType('floodgate'),
  ];
  await writeSettings(relPath, settings, text, present);
}

/** Whether the user has set up a tunnel that this application did not create. */
async function hasOwnTunnel(document: Document): Promise<boolean> {
  const { mode, nxs } = document.toJS()?.bedrock?.signaling ?? {};
  return mode === 'nxs' && Boolean(nxs?.token) && !(await isTunnelOfOurs(nxs.token));
}

interface ConnectionSettings {
  /** The port for Bedrock players. */
  readonly port?: number;
  /** Null: players connect without a tunnel. Undefined: unknown, so the current settings stay. */
  readonly tunnel?: NetherNetTunnel | null;
}

/**
 * Sets the port of the Java server and the way in which Bedrock players connect. Returns the port for Bedrock
 * players.
 */
export async function configureConnections(
  serverType: unknown,
  { port: chosenPort, tunnel }: ConnectionSettings,
): Promise<number | undefined> {
  const flavour = await detectInstalledGeyser(serverType);
  if (!flavour) return undefined;
  const relPath = configPathOf(flavour);
  const present = await readConfig(relPath);
  const text = present ?? templateFor(flavour);
  const document = await parseConfig(text, relPath);
  const javaPort = await readServerPort();
  // Behind a tunnel, Geyser listens on the default port, whatever the configuration says.
  const kept = tunnel ? undefined : document.getIn(['bedrock', 'port']);
  const port = bedrockPortFor(javaPort, chosenPort ?? kept);
  if (tunnel) await clearStaleProvider(relPath, document, tunnel);
  if (tunnel?.token) await recordTunnel(tunnel.token);
  const connection = tunnel ? tunnelSettings(port, tunnel) : bedrockSettings(port);
  const isConnectionKept = tunnel === undefined || (tunnel === null && (await hasOwnTunnel(document)));
  const settings = [
    ...(isConnectionKept ? connection.slice(0, 1) : connection), // only the port
    ...motdSettings(document),
    ...(flavour === 'paper' ? [[['remote', 'port'], javaPort] as const] : []), // as a mod, Geyser runs inside the server
    ...(present === undefined ? authType((await hasFloodgate(flavour)) ? 'floodgate' : 'online') : []),
  ];
  await writeSettings(relPath, settings, text, present);
  return port;
}

/** How Bedrock players connect according to Geyser's configuration. */
export async function readConnections(serverType: unknown): Promise<GeyserConnections> {
  const flavour = await detectInstalledGeyser(serverType);
  const relPath = flavour && configPathOf(flavour);
  const text = relPath && (await readConfig(relPath));
  if (!text) return {};
  const { bedrock } = (await parseConfig(text, relPath)).toJS() ?? {};
  const { mode, nxs } = bedrock?.signaling ?? {};
  const port = bedrock?.['clone-remote-port'] === true ? await readServerPort() : Number(bedrock?.port);
  return { port: port || undefined, token: (mode === 'nxs' && nxs?.token) || undefined };
}

/** Bedrock players cannot sign messages, and a server that requires signatures would block their chat. */
export const letBedrockPlayersChat = (): Promise<void> =>
  updateServerProperties({ 'enforce-secure-profile': false });

/** Writes a configuration for Geyser on Fabric or NeoForge before Geyser creates its own. */
export async function ensureModdedGeyserConfig(serverType: unknown): Promise<void> {
  const flavour = await detectInstalledGeyser(serverType);
  if (!flavour || flavour === 'paper') return;
  const relPath = configPathOf(flavour);
  if (existsSync(join(config().serverDir, relPath))) return;
  const settings = bedrockSettings(bedrockPortFor(await readServerPort()));
  await writeSettings(relPath, settings, templateFor(flavour), undefined);
}

/** Sets whether Geyser signs players in through Floodgate. Without an installed Floodgate, Geyser would not start. */
export async function patchGeyserAuthType(serverType: unknown): Promise<void> {
  const flavour = flavourOf(serverType);
  const relPath = flavour && configPathOf(flavour);
  const text = relPath && (await readConfig(relPath));
  if (!text) return;
  await parseConfig(text, relPath); // throws for an invalid file
  const signIn = (await hasFloodgate(flavour)) ? 'floodgate' : 'online';
  await writeSettings(relPath, authType(signIn), text, text);
}
