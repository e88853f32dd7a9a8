import { join } from 'node:path';
import { FailureError } from '#node/failure';
import { checkFolderExists } from '#node/folders/folder-state';
import { readTextWithTimeout } from '#node/folders/folder-timeout';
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
import { checkFolderTakesChanges, getServerListSnapshot, getServerRecord, getServersPath } from '../list';

type ServerProperties = ParsedServerProperties['properties'];

/** A listed server, or one that is being created. */
interface ServerFolder extends Pick<Partial<ServerRecord>, 'serverType' | 'version'> {
  readonly id: string;
  readonly serverPath: string;
}

/** Limits the retries if another program keeps changing the file. */
const MAX_ATTEMPTS = 5;

const cache = new Map<string, ServerProperties>();
/** Runs the changes of each server one after another. */
const changes = new KeyedQueue();

/** The properties in memory; undefined before the first read. */
export const getCachedServerProperties = (serverId: string): ServerProperties | undefined =>
  cache.get(serverId);

/** Parses the text by the rules of the server's edition. */
const parseFor = ({ id, serverType }: Pick<ServerFolder, 'id' | 'serverType'>, text: string) => {
  const listed = getServerListSnapshot().find((server) => server.id === id);
  return parseServerPropertiesRobust(text, serverType ?? listed?.serverType);
};

function setCachedServerProperties(server: Pick<ServerFolder, 'id' | 'serverType'>, text: string): void {
  const { id: serverId } = server;
  const { properties } = parseFor(server, text);
  cache.set(serverId, properties);
  sendToRenderer('SERVER_PROPERTIES_UPDATED', { serverId, properties });
}

/** The text of a server's file, empty if there is none. Throws if the whole folder is missing. */
export async function readServerProperties(serverPath: string): Promise<string> {
  const text = await readServerPropertiesIn(serverPath, readTextWithTimeout);
  if (text === '') await checkFolderExists(serverPath);
  return text;
}

/** Thrown if the file has changed since it was read for an edit. */
class ChangedMeanwhile extends Error {}

/**
 * Writes the file and returns the written text. Throws `ChangedMeanwhile` if the current text differs from `before`,
 * the text that was edited.
 */
async function write(server: ServerFolder, text: string, before?: string): Promise<string> {
  const { id, serverPath } = server;
  const record = await getServerRecord(id);
  await checkFolderTakesChanges({ name: id, ...record, id, serverPath });
  const content = propertiesTextFor(
    record ?? server,
    text,
    before ?? (await readServerProperties(serverPath)),
  );
  const service = getMcConnectionForDir(serverPath);
  if (service) {
    // A running control service also changes this file, so it has to do the write.
    await askService(service, 'PUT /properties', { body: { content, before } }).catch((error) => {
      throw error instanceof McServerHttpError && error.status === 409 ? new ChangedMeanwhile() : error;
    });
  } else {
    const check = (present: string) => {
      if (before !== undefined && present !== before) throw new ChangedMeanwhile();
    };
    await writeServerPropertiesIn(serverPath, content, { check });
  }
  setCachedServerProperties(server, content);
  return content;
}

/** Reads the properties again. Keeps the known ones if the file cannot be read. */
export const refreshServerProperties = (server: ServerFolder): Promise<void> =>
  changes.run(server.id, async () => {
    const text = await readTextWithTimeout(join(server.serverPath, SERVER_PROPERTIES)).catch(() => undefined);
    if (text !== undefined) setCachedServerProperties(server, text);
  });

/** Replaces the whole text and returns the written one. With `before`, only if the file still contains that text. */
export const writeServerProperties = (server: ServerFolder, text: string, before?: string): Promise<string> =>
  changes.run(server.id, () =>
    write(server, text, before).catch((error) => {
      if (!(error instanceof ChangedMeanwhile)) throw error;
      throw new FailureError('propertiesChanged', { folder: server.serverPath });
    }),
  );

/** Applies `change` to the current text, and writes only if the text has changed. */
export const changeServerProperties = (
  server: ServerFolder,
  change: (present: ParsedServerProperties) => ParsedServerProperties,
): Promise<void> =>
  changes.run(server.id, async () => {
    for (let attempt = 1; ; attempt++) {
      const before = await readServerProperties(server.serverPath);
      const present = parseFor(server, before);
      const changed = serializeServerPropertiesRobust(change(present));
      if (changed === serializeServerPropertiesRobust(present)) {
        return setCachedServerProperties(server, before);
      }
      try {
        await write(server, changed, before);
        return;
      } catch (error) {
        if (!(error instanceof ChangedMeanwhile)) throw error;
        if (attempt === MAX_ATTEMPTS) throw new FailureError('propertiesBusy', { folder: server.serverPath });
      }
    }
  });

/** Sets some properties and keeps all other lines. */
export const updateServerProperties = (
  server: ServerFolder,
  updates: Readonly<Record<string, PropertyValue>>,
): Promise<void> =>
  changeServerProperties(server, (present) => updateServerPropertiesRobust(present, updates));

/** Events of the file watchers. */
interface ServerFiles {
  readonly onServerFilesWatched: (listener: (serverId: string) => unknown) => unknown;
  readonly onServerFileChange: (
    listener: (change: { readonly serverId: string; readonly file: string; readonly text: string }) => void,
  ) => unknown;
}

/** Keeps the properties in memory up to date with changes on disk. */
export function followPropertiesFiles({ onServerFilesWatched, onServerFileChange }: ServerFiles): void {
  // The game may have changed the file before it was watched.
  onServerFilesWatched(async (id) => refreshServerProperties({ id, serverPath: await getServersPath(id) }));
  onServerFileChange(({ serverId, file, text }) => {
    if (file === SERVER_PROPERTIES) setCachedServerProperties({ id: serverId }, text);
  });
}
