import { join } from 'node:path';
import { JsonFile } from '#node/json-file';
import { application } from '../../../application';

type Ids = readonly string[];

/**
 * Rows that have no server on this computer any more, until they are deleted, which may have to wait for the network or
 * the next sign-in. That a server is missing on the list does not put its row here: the list may have been lost.
 */
const file = new JsonFile<Ids>(join(application.userDataDir, 'server-rows-to-delete.json'), {
  parse: (read) => (Array.isArray(read) ? read.filter((id) => typeof id === 'string') : undefined),
  initial: () => [],
});

export const leftRows = (): Promise<Ids> => file.read();
export const noteLeftRow = (id: string): Promise<Ids> => file.update((ids) => [...new Set([...ids, id])]);
export const forgetLeftRows = (gone: Ids): Promise<Ids> =>
  file.update((ids) => ids.filter((id) => !gone.includes(id)));
