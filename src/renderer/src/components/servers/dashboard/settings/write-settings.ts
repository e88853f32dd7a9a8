/*
 * Turns one write of a settings save into the call that stores it. Properties are converted to
 * typed values for the server's version, while a record change becomes an update that may first
 * need data from the host. Failures are thrown, so the caller sees a rejected promise.
 */
import { valueForGame } from '#shared/rules/game-settings';
import { serverKindOf } from '#shared/rules/server-kinds';
import type { Failure } from '#shared/texts/failures';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { ServerChange } from '#shared/types/server-record';
import { host } from '../../../../lib/host';
import { useServerListStore } from '../../../../stores/useServerListStore';
import { updateServer, writeProperties } from '../../edit/write-properties';
import { typedValue } from './property-fields';
import type { RecordSettings } from './record-fields';
import type { Write } from './save';
import { recordChange } from './stored-settings';

const serverOf = (serverId: string) => {
  // Reads the store at the time of the write, so the record is the current one and not one from an
  // earlier render.
  const server = useServerListStore.getState().servers.find(({ id }) => id === serverId);
  if (!server) throw { failure: { code: 'serverNotFound', values: { serverId } } satisfies Failure };
  return server;
};

/** The newest stable build of a version, or else the newest one. */
async function newestBuild(version: string): Promise<number | undefined> {
  const answer = await host().getPaperBuilds(version);
  if (!answer.success) throw answer;
  const recommended = answer.builds.filter(({ promoted }) => promoted);
  const builds = (recommended.length > 0 ? recommended : answer.builds).map(({ build }) => build);
  // With promoted build 10 and unpromoted build 12 the result is 10; with neither promoted it is
  // 12. An empty list is handled apart because Math.max() without arguments gives -Infinity.
  return builds.length > 0 ? Math.max(...builds) : undefined;
}

async function programChange(
  serverId: string,
  { version, paperBuild }: RecordSettings['program'],
): Promise<ServerChange> {
  const { serverType, jvmArgs } = serverOf(serverId);
  if (serverKindOf(serverType)?.hasBuilds) {
    // A build already chosen is kept; the lookup runs when paperBuild is null or undefined.
    return recordChange({ program: { version, paperBuild: paperBuild ?? (await newestBuild(version)) } });
  }
  // Kinds without builds need the log arguments for the new version, which recordChange receives
  // together with the server's present jvmArgs.
  const { jvmArgs: logArguments } = await host().ipc.invoke(IPC_CHANNELS.GET_LOG4J_PATCH_INFO, {
    versionId: version,
  });
  return recordChange({ program: { version } }, jvmArgs, logArguments);
}

/** Runs one write of a save. Rejects when it fails. */
export async function writeSettings(serverId: string, { name, changes }: Write): Promise<void> {
  const { properties, record } = changes;
  if (name === 'properties') {
    const server = serverOf(serverId);
    const typed = Object.entries(properties).map(([key, text]) => [
      key,
      typedValue(key, valueForGame(key, text, server.version)),
    ]);
    return writeProperties(server, Object.fromEntries(typed));
  }
  const update = record.program
    ? await programChange(serverId, record.program)
    : recordChange(record, serverOf(serverId).jvmArgs);
  return updateServer(serverId, update);
}
