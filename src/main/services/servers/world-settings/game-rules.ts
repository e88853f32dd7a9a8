import { messageOf } from '#node/errors';
import { SerialQueue } from '#node/serial-queue';
import { compareGameVersions } from '#shared/rules/game-versions';
import { editionOf } from '#shared/rules/server-kinds';
import { parseServerPropertiesRobust } from '#shared/rules/server-properties';
import type { StoredServer } from '#shared/types/server-record';
import { onServerFileChange, sendCommand } from '../live';
import { readServerProperties } from '../properties';
import { changedGameRules, saveAppliedRules, worldFolderIn } from './world-folder';

/** The game's name for a setting of `server.properties` that is a game rule since 1.21.9. */
function ruleNameOf(key: string, version: string): string {
  if (key !== 'enable-command-block') return key;
  return compareGameVersions(version, '1.21.11') < 0 ? 'commandBlocksEnabled' : 'command_blocks_work';
}

/** Sends changed game rules to a running game, now and after each change of the properties. */
export async function followGameRules(
  { id, serverType, version = '', serverPath = '' }: StoredServer,
  signal: AbortSignal,
): Promise<void> {
  // Not `< 0`, because the comparison is never true for a snapshot.
  if (editionOf(serverType) === 'bedrock' || !(compareGameVersions(version, '1.21.9') >= 0)) return;
  const queue = new SerialQueue();
  let world: string | undefined;
  const send = async (text: string) => {
    const properties = parseServerPropertiesRobust(text);
    world ??= worldFolderIn(serverPath, properties); // a new name holds from the next start on
    if (!world || signal.aborted) return;
    const rules = await changedGameRules(world, properties);
    for (const [key, value] of Object.entries(rules)) {
      if (!(await sendCommand(id, `gamerule ${ruleNameOf(key, version)} ${value}`))) return;
    }
    await saveAppliedRules(world, rules);
  };
  const first = queue.run(async () => send(await readServerProperties(serverPath)));
  const stop = onServerFileChange(({ serverId, file, text }) => {
    if (serverId !== id || file !== 'server.properties') return;
    queue
      .run(() => send(text))
      .catch((error) => console.warn('[World settings] The game rules were not sent:', messageOf(error)));
  });
  signal.addEventListener('abort', stop, { once: true });
  if (signal.aborted) stop();
  await first;
}
