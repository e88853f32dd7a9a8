import { compareGameVersions } from '#shared/rules/game-versions';
import { playerPorts } from '#shared/rules/listen-ports';
import {
  parseServerPropertiesRobust,
  serializeServerPropertiesRobust,
  updateServerPropertiesRobust,
} from '#shared/rules/server-properties';
import { changeServerProperties } from '../files';
import { installedVersion } from './installed-version';

/** Servers speak NetherNet from this version on, and games soon after it speak nothing else. */
const FIRST_WITH_NETHERNET = '26.50';

/**
 * Has the server speak what the games of its version do, with a port for each player that it lets in. An older one, or
 * one that we did not install, stays as it is.
 */
export async function alignTransport(serverDir: string): Promise<void> {
  const version = await installedVersion(serverDir);
  if (!version || compareGameVersions(version, FIRST_WITH_NETHERNET) < 0) return;
  await changeServerProperties((text) => {
    const present = parseServerPropertiesRobust(text);
    const ports = playerPorts(present.properties);
    const wanted = { transport: 'nethernet', ...(ports && { 'server-udp-ports': ports }) };
    const changes = Object.entries(wanted).filter(([key, value]) => present.properties[key] !== value);
    if (changes.length === 0) return text;
    return serializeServerPropertiesRobust(
      updateServerPropertiesRobust(present, Object.fromEntries(changes)),
    );
  });
}
