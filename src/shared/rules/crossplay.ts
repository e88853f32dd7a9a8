import type { ServerRecord } from '../types/server-record';
import { isGeyserOrFloodgate } from './geyser-compatibility';
import { geyserPluginOf } from './paper-plugins';
import { SERVER_KINDS, serverKindOf } from './server-kinds';

type Content = Pick<ServerRecord, 'required_mods' | 'selectedPlugins'>;

export const isBedrockServer = ({ id, serverType }: Pick<ServerRecord, 'id' | 'serverType'>): boolean =>
  serverKindOf(serverType) === SERVER_KINDS.bedrock || id.startsWith('bedrock-');

/**
 * Whether a server is meant to run Geyser. Floodgate implies that only as a mod: the plugin may belong to the Geyser of
 * a proxy.
 */
const serverJsonImpliesGeyserCrossplayIntent = ({
  required_mods = [],
  selectedPlugins = [],
}: Content): boolean =>
  required_mods.some(isGeyserOrFloodgate) ||
  selectedPlugins.some((plugin) => geyserPluginOf(plugin) === 'geyser');

/** A Java server that Bedrock players can also join. */
export const isGeyserServer = (server: Content & Pick<ServerRecord, 'id' | 'serverType'>): boolean =>
  !isBedrockServer(server) && serverJsonImpliesGeyserCrossplayIntent(server);

const geyserRowsOf = ({ required_mods = [], selectedPlugins = [] }: Content) =>
  [...required_mods, ...selectedPlugins].filter(
    ({ slug, projectId, fileName }) => geyserPluginOf({ slug, projectId, fileName }) === 'geyser',
  );

/** Whether Geyser itself is among the server's mods or plugins, enabled or disabled. Floodgate alone is not enough. */
export const hasGeyser = (server: Content): boolean => geyserRowsOf(server).length > 0;

/** Whether the server has Geyser, and the user has not switched it off. */
export const isGeyserOn = (server: Content): boolean =>
  geyserRowsOf(server).some(({ enabled }) => enabled !== false);

/** The server type that determines the build of Geyser. The record of a modpack server may only name its loader. */
export const geyserTypeOf = ({
  serverType,
  loaderType,
}: Pick<ServerRecord, 'serverType' | 'loaderType'>): ServerRecord['serverType'] =>
  [serverType, loaderType].find((type) => serverKindOf(type)?.takesGeyser);

/** Whether the application keeps Geyser's settings up to date with the tunnels, or leaves them to the user. */
export const isGeyserConfigManaged = (
  server: Pick<ServerRecord, 'manageGeyserConfig'> | undefined,
): boolean => server?.manageGeyserConfig !== false;
