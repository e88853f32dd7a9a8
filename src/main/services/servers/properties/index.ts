import { join } from 'node:path';
import { FailureError } from '#node/failure';
import { readInTime } from '#node/folders/answering';
import { readServerPropertiesIn, SERVER_PROPERTIES, writeServerPropertiesIn } from '#node/game-text';
import { KeyedQueue } from '#node/serial-queue';
import {
  type ParsedServerProperties,
  type PropertyValue,
  parseServerPropertiesRobust,
  propertiesTextFor,
  serializeServerPropertiesRobust,
  updateServerPropertiesRobust,
} from '#shared/rules/server-properties';
import type { ServerRecord } from '#shared/types/server-record';
import { sendToRenderer } from '../../app/broadcast';
import { askService, getMcConnectionForDir, McServerHttpError } from '../control-service';
import { checkFolderTakesChanges, getServerRecord, getServersPath } from '../list';

type ServerProperties = ParsedServerProperties['properties'];

/** A server on the list, or one that is being created. */
interface ServerFolder extends Pick<Partial<ServerRecord>, 'serverType' | 'version'> {
  readonly id: string;
  readonly serverPath: string;
}

/** Another program may save the file again and again. */
const MOST_ATTEMPTS = 5;

const cache = new Map<string, ServerProperties>();
/** By server: each starts from what the one before it has written. */
const changes = new KeyedQueue();

/** What the properties of a server say, without a look at the disk. Nothing before they were read. */
export const getCachedServerProperties = (serverId: string): ServerProperties | undefined =>
  cache.get(serverId);

function setCachedServerProperties(serverId: string, text: string): void {
  const { properties } = parseServerPropertiesRobust(text);
  cache.set(serverId, properties);
  sendToRenderer('SERVER_PROPERTIES_UPDATED', { serverId, properties });
}

export const readServerProperties = (serverPath: string): Promise<string> =>
  readServerPropertiesIn(serverPath, readInTime);

/** Thrown where the file is no longer the one that a change was made of. */
class ChangedMeanwhile extends Error {}

/**
 * Returns what was written. `before`: the text that the new one was made of. When another one stands there by now, nothing
 * is written.
 */
async function write(server: ServerFolder, text: string, before?: string): Promise<string> {
  const { id, serverPath } = server;
  const record = await getServerRecord(id);
  const content = propertiesTextFor(
    record ?? server,
    text,
    before ?? (await readServerProperties(serverPath)),
  );
  await checkFolderTakesChanges({ id, name: record?.name ?? id, serverPath });
  const service = getMcConnectionForDir(serverPath);
  if (service) {
    // While a control service runs, it changes the file as well, and lets nobody come between.
    await askService(service, 'PUT /properties', { body: { content, before } }).catch((error) => {
      throw error instanceof McServerHttpError && error.status === 409 ? new ChangedMeanwhile() : error;
    });
  } else {
    const check = (present: string) => {
      if (before !== undefined && present !== before) throw new ChangedMeanwhile();
    };
    await writeServerPropertiesIn(serverPath, content, { check });
  }
  setCachedServerProperties(id, content);
  return content;
}

/** Takes in what the file says now. While it cannot be read, what was known of it counts. */
export const refreshServerProperties = ({ id, serverPath }: ServerFolder): Promise<void> =>
  changes.run(id, async () => {
    const text = await readInTime(join(serverPath, SERVER_PROPERTIES)).catch(() => undefined);
    if (text !== undefined) setCachedServerProperties(id, text);
  });

/** Replaces the whole text, and returns it as written. With `before`, only while that is what the file still says. */
export const writeServerProperties = (server: ServerFolder, text: string, before?: string): Promise<string> =>
  changes.run(server.id, () =>
    write(server, text, before).catch((error) => {
      if (!(error instanceof ChangedMeanwhile)) throw error;
      throw new FailureError('propertiesChanged', { folder: server.serverPath });
    }),
  );

/** Writes what `change` makes of the properties as they stand at that moment, and nothing when that is the same. */
export const changeServerProperties = (
  server: ServerFolder,
  change: (present: ParsedServerProperties) => ParsedServerProperties,
): Promise<void> =>
  changes.run(server.id, async () => {
    for (let attempt = 1; ; attempt++) {
      const before = await readServerProperties(server.serverPath);
      const present = parseServerPropertiesRobust(before);
      const changed = serializeServerPropertiesRobust(change(present));
      if (changed === serializeServerPropertiesRobust(present)) {
        return setCachedServerProperties(server.id, before);
      }
      try {
        await write(server, changed, before);
        return;
      } catch (error) {
        if (!(error instanceof ChangedMeanwhile)) throw error;
        if (attempt === MOST_ATTEMPTS)
          throw new FailureError('propertiesBusy', { folder: server.serverPath });
      }
    }
  });

/** Sets some properties, and leaves every other line as it stands. */
export const updateServerProperties = (
  server: ServerFolder,
  updates: Readonly<Record<string, PropertyValue>>,
): Promise<void> =>
  changeServerProperties(server, (present) => updateServerPropertiesRobust(present, updates));

/** Those who watch the files of the servers. */
interface ServerFiles {
  readonly onServerFilesWatched: (listener: (serverId: string) => unknown) => unknown;
  readonly onServerFileChange: (
    listener: (change: { readonly serverId: string; readonly file: string; readonly text: string }) => void,
  ) => unknown;
}

/** What is known of the properties follows the disk from now on, whoever changes them there. */
export function followPropertiesFiles({ onServerFilesWatched, onServerFileChange }: ServerFiles): void {
  // The game may have written since they were read last.
  onServerFilesWatched(async (id) => refreshServerProperties({ id, serverPath: await getServersPath(id) }));
  onServerFileChange(({ serverId, file, text }) => {
    if (file === SERVER_PROPERTIES) setCachedServerProperties(serverId, text);
  });
}
