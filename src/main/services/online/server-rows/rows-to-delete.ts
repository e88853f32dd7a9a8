import { join } from 'node:path';
import { JsonFile } from '#node/json-file';
import { application } from '../../../application';

type Ids = readonly string[];

/**
 * Rows whose server was deleted on this computer, until the row is deleted too. That may have to wait for
 * the network or a sign-in. A server that is merely missing in the list does not count, because the list
 * may have been lost.
 */
const file = new JsonFile<Ids>(join(application.userDataDir, 'server-rows-to-delete.json'), {
  parse: (read) => (Array.isArray(read) ? read.filter((id) => typeof id === 'string') : undefined),
  initial: () => [],
});

export const readRowsToDelete = (): Promise<Ids> => file.read();
export const markRowForDeletion = (id: string): Promise<Ids> =>
  file.update((ids) => [...new Set([...ids, id])]);
export const unmarkRows = (gone: Ids): Promise<Ids> =>
  file.update((ids) => ids.filter((id) => !gone.includes(id)));
