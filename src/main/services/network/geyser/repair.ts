import { messageOf } from '#node/errors';
import { FailureError, refusalOf } from '#node/failure';
import { geyserTypeOf, isGeyserConfigManaged, isGeyserServer } from '#shared/rules/crossplay';
import type { RequestAnswer } from '#shared/types/core/ipc-contract';
import type { StoredServer } from '#shared/types/server-record';
import { askService, getOrSpawnMcConnectionForServerId } from '../../servers/control-service';
import { checkFolderTakesChanges, findServer, updateServerInList } from '../../servers/list';
import { isServerActive } from '../../servers/running';
import { askForNetherNetTunnel } from './tunnel';

/** Returns null while the tunnel is unknown, because the settings can only be compared with it. */
async function readHealth(server: StoredServer, serverType: string, attempts: number) {
  const tunnel = await askForNetherNetTunnel(server, attempts);
  if (tunnel === undefined) return null;
  const service = await getOrSpawnMcConnectionForServerId(server.id);
  return askService(service, 'POST /geyser/health', { body: { serverType, tunnel } });
}

/** Reports whether Geyser's settings let Bedrock players join through the server's tunnel. */
export async function checkGeyserConfigHealthForServer(
  serverId: string,
): Promise<RequestAnswer<'check-geyser-config-health'>> {
  try {
    const server = await findServer(serverId);
    const serverType = geyserTypeOf(server);
    const isWanted = serverType !== undefined && isGeyserServer(server);
    return {
      success: true,
      isGeyserServer: isWanted,
      manageGeyserConfig: isGeyserConfigManaged(server),
      promptDismissed: server.geyserConfigPatchPromptDismissed === true,
      health: isWanted ? await readHealth(server, serverType, 1) : null,
    };
  } catch (error) {
    const unknown = { isGeyserServer: false, manageGeyserConfig: true, promptDismissed: false, health: null };
    return { ...refusalOf(error), ...unknown };
  }
}

/** Rewrites Geyser's settings at the user's request, even if the user manages them by hand. */
export async function repatchGeyserConfigForServer({
  serverId,
  markPromptDismissed = true,
}: {
  readonly serverId: string;
  readonly markPromptDismissed?: boolean;
}): Promise<RequestAnswer<'repatch-geyser-config'>> {
  try {
    const server = await findServer(serverId);
    const serverType = geyserTypeOf(server);
    if (!serverType) throw new FailureError('geyserNotForType', { type: server.serverType ?? '' });
    await checkFolderTakesChanges(server);
    const tunnel = await askForNetherNetTunnel(server, 4);
    if (tunnel === undefined) throw new FailureError('geyserTunnelUnknown', { server: server.name });
    const service = await getOrSpawnMcConnectionForServerId(serverId);
    const needsRestart = isServerActive(serverId);
    const { port: bedrockPort } = await askService(service, 'POST /geyser/place', {
      // A running Geyser keeps its port, because another server may use the default port.
      body: { serverType, tunnel, port: needsRestart ? server.bedrockPort : undefined },
    });
    if (!bedrockPort) throw new FailureError('geyserMissing', { server: server.name });
    // The other settings are the same as at each start: how players sign in, and that they can chat.
    await askService(service, 'POST /sync-config', {
      body: { serverType, propsOnly: true },
    }).catch((error) =>
      console.warn('[Geyser] Could not update the chat settings for Bedrock players:', messageOf(error)),
    );
    await updateServerInList(serverId, { bedrockPort });
    const health = await readHealth(server, serverType, 0);
    // The tunnel service may not have returned the token of the tunnel.
    if (!health?.healthy) throw new FailureError('geyserTunnelUnknown', { server: server.name });
    if (markPromptDismissed) await updateServerInList(serverId, { geyserConfigPatchPromptDismissed: true });
    return { success: true, needsRestart, bedrockPort, health };
  } catch (error) {
    return { ...refusalOf(error), needsRestart: false };
  }
}
