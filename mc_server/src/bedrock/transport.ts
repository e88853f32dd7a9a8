import { compareGameVersions } from '#shared/rules/game-versions';
import { playerPorts } from '#shared/rules/listen-ports';
import {
  parseServerPropertiesRobust,
  serializeServerPropertiesRobust,
  updateServerPropertiesRobust,
} from '#shared/rules/server-properties';
import { changeServerProperties } from '../files';
import { installedVersion } from './installed-version';

/** Servers support NetherNet, the newer network protocol of Bedrock, from this version on. Later games support no other. */
const FIRST_WITH_NETHERNET = '26.50';

/**
 * Sets the transport that the games of the server's version use, with one port for each player. Older servers and
 * those with an unknown version stay unchanged.
 */
export async function alignTransport(serverDir: string): Promise<void> {
  const version = await installedVersion(serverDir);
  if (!version || compareGameVersions(version, FIRST_WITH_NETHERNET) < 0) return;
  await changeServerProperties((text) => {
    const present = parseServerPropertiesRobust(text, 'bedrock');
    const ports = playerPorts(present.properties);
    const properties = { transport: 'nethernet', ...(ports && { 'server-udp-ports': ports }) };
    const changes = Object.entries(properties).filter(([key, value]) => present.properties[key] !== value);
    if (changes.length === 0) return text;
    return serializeServerPropertiesRobust(
      updateServerPropertiesRobust(present, Object.fromEntries(changes)),
    );
  });
}
