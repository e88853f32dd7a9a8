import { FailureError } from '#node/failure';
import { SingleFlight } from '#node/single-flight';
import { FIXED_GEYSER_PLUGIN_ROWS } from '#shared/rules/paper-plugins';
import { canHaveGeyser, OLDEST_FOR_GEYSER, serverKindOf } from '#shared/rules/server-kinds';
import type { Failure } from '#shared/texts/failures';
import { installFromModrinth, installMods } from '../../content/installed';
import { findServer } from '../../servers/list';

const additions = new SingleFlight<string, readonly Failure[]>();

/** Adds Geyser and Floodgate to an existing server. Simultaneous calls share one installation. */
export const addGeyser = (serverId: string): Promise<readonly Failure[]> =>
  additions.run(serverId, async () => {
    const { serverType = 'vanilla', version: gameVersion = '' } = await findServer(serverId);
    if (!serverKindOf(serverType)?.takesGeyser) {
      throw new FailureError('geyserNotForType', { type: serverType });
    }
    if (!canHaveGeyser(serverType, gameVersion)) {
      throw new FailureError('geyserNeedsNewerGame', { version: gameVersion, oldest: OLDEST_FOR_GEYSER });
    }
    if (serverKindOf(serverType)?.content !== 'plugins') {
      const mods = { floodgate: 'Floodgate', geyser: 'Geyser' };
      return installFromModrinth(serverId, mods, { gameVersion, loader: serverType }, 'server');
    }
    // Installing one of the plugins brings the other. Both come from Geyser's own download service: the source is
    // only named because `installMods` requires one.
    const [geyser] = FIXED_GEYSER_PLUGIN_ROWS;
    if (!geyser) return [];
    const plugin = { ...geyser, source: 'modrinth' } as const;
    return installMods(serverId, [{ ...plugin, gameVersion, gameVersions: [], loader: 'paper' }], 'server');
  });
