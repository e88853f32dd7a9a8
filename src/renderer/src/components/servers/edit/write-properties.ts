import { type PropertyValue, withProperties } from '#shared/rules/server-properties';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { ServerChange, ServerRecord } from '#shared/types/server-record';
import { host } from '../../../lib/host';
import { failureIn } from '../../../locales/useHostTexts';

const MAX_ATTEMPTS = 5;

/**
 * Changes single properties in a server's `server.properties`. All other lines stay, even if another program
 * writes the file.
 */
export async function writeProperties(
  { id: serverId, serverPath = '', serverType }: Pick<ServerRecord, 'id' | 'serverPath' | 'serverType'>,
  properties: Readonly<Record<string, PropertyValue>>,
): Promise<void> {
  for (let attempt = 1; ; attempt++) {
    const read = await host().ipc.invoke(IPC_CHANNELS.READ_SERVER_PROPERTIES, { serverId, serverPath });
    if (!read.success) throw read.error;
    const { content: baseContent } = read.value;
    const written = await host().ipc.invoke(IPC_CHANNELS.WRITE_SERVER_PROPERTIES, {
      serverDirectory: serverPath,
      serverId,
      content: withProperties(baseContent, properties, serverType),
      baseContent,
    });
    if (written.success) return;
    const isStale = failureIn(written.error).code === 'propertiesChanged';
    if (!isStale || attempt === MAX_ATTEMPTS) throw written.error;
  }
}

/** Updates fields of a server's record. Throws when the host refuses them. */
export async function updateServer(serverId: string, updates: ServerChange): Promise<void> {
  const answer = await host().ipc.invoke(IPC_CHANNELS.UPDATE_SERVER, { serverId, updates });
  if (!answer.success) throw answer;
}
