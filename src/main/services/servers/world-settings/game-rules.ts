import { messageOf } from '#node/errors';
import { compareGameVersions } from '#shared/rules/game-versions';
import { type ParsedServerProperties, parseServerPropertiesRobust } from '#shared/rules/server-properties';
import type { StoredServer } from '#shared/types/server-record';
import { onServerFileChange, sendCommand } from '../live';
import { readServerProperties } from '../properties';

type Properties = ParsedServerProperties['properties'];

/** Settings of `server.properties` that are game rules since 1.21.9. */
const RULES: Readonly<Record<string, (version: string) => string>> = {
  pvp: () => 'pvp',
  'enable-command-block': (version) =>
    compareGameVersions(version, '1.21.11') < 0 ? 'commandBlocksEnabled' : 'command_blocks_work',
};

/** The commands that apply changed settings to a running game. */
function ruleCommands(version = '', properties: Properties, known: Properties = {}): readonly string[] {
  if (!(compareGameVersions(version, '1.21.9') >= 0)) return [];
  return Object.entries(RULES).flatMap(([key, ruleIn]) => {
    const value = String(properties[key] ?? '');
    const isNews = /^(?:true|false)$/.test(value) && value !== String(known[key] ?? '');
    return isNews ? `gamerule ${ruleIn(version)} ${value}` : [];
  });
}

/** Sends game rules to a running game, now and after each change of the properties. */
export async function followGameRules(
  { id, serverType, version, serverPath = '' }: StoredServer,
  signal: AbortSignal,
): Promise<void> {
  if (serverType === 'bedrock') return;
  let known: Properties = {};
  const tell = async (text: string) => {
    const { properties } = parseServerPropertiesRobust(text);
    const commands = ruleCommands(version, properties, known);
    known = properties;
    for (const command of commands) await sendCommand(id, command);
  };
  const stop = onServerFileChange(({ serverId, file, text }) => {
    if (serverId !== id || file !== 'server.properties') return;
    tell(text).catch((error) =>
      console.warn('[World settings] The game rules were not sent:', messageOf(error)),
    );
  });
  signal.addEventListener('abort', stop, { once: true });
  if (signal.aborted) return stop();
  await tell(await readServerProperties(serverPath));
}
