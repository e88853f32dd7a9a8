import type { ServerRecord } from '../types/server-record';
import { isGeyserOrFloodgate } from './geyser-compatibility';
import { SERVER_KINDS, serverKindOf } from './server-kinds';

type Content = Pick<ServerRecord, 'required_mods' | 'selectedPlugins'>;

export const isBedrockServer = ({ id, serverType }: Pick<ServerRecord, 'id' | 'serverType'>): boolean =>
  serverKindOf(serverType) === SERVER_KINDS.bedrock || id.startsWith('bedrock-');

/** Whether Geyser is meant to run in it: it, or a mod that only serves it, is among its content. */
const serverJsonImpliesGeyserCrossplayIntent = ({
  required_mods = [],
  selectedPlugins = [],
}: Content): boolean =>
  required_mods.some(isGeyserOrFloodgate) ||
  selectedPlugins.some(
    // Old rows may lack any of them.
    ({ slug, projectId, fileName }) => /^geyser$/i.test(slug) || /geyser/i.test(`${projectId} ${fileName}`),
  );

/** A Java server that Bedrock players join, too. */
export const isGeyserServer = (server: Content & Pick<ServerRecord, 'id' | 'serverType'>): boolean =>
  !isBedrockServer(server) && serverJsonImpliesGeyserCrossplayIntent(server);

/** The type by which the Geyser of a server is known: a pack may be known by its loader alone. */
export const geyserTypeOf = ({
  serverType,
  loaderType,
}: Pick<ServerRecord, 'serverType' | 'loaderType'>): ServerRecord['serverType'] =>
  [serverType, loaderType].find((type) => serverKindOf(type)?.takesGeyser);

/** Whether Geyser's settings are kept in line with the tunnels, or left to the user. */
export const isGeyserConfigManaged = (
  server: Pick<ServerRecord, 'manageGeyserConfig'> | undefined,
): boolean => server?.manageGeyserConfig !== false;
