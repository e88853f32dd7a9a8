import { join } from 'node:path';
import { JsonFile } from '#node/json-file';
import { application } from '../../../application';

/** What a run of the application has opened to friends for a server, and must close again. */
export interface OpenServerRecord {
  readonly serverId: string;
  /** The `cloudServerId` under its stored name: the id of the row that friends read. */
  readonly cloudId: string;
  /** The user who wrote that row. */
  readonly userId: string;
  readonly port: number;
}

const isRecord = (value: unknown): value is OpenServerRecord => {
  const { serverId, cloudId, userId, port } = (value ?? {}) as Partial<OpenServerRecord>;
  return [serverId, cloudId, userId].every((id) => typeof id === 'string') && Number.isInteger(port);
};

/** Stored on disk, so that the next run can close what a crashed run left open. */
const file = new JsonFile<readonly OpenServerRecord[]>(
  join(application.userDataDir, 'open-to-friends.json'),
  {
    parse: (read) => (Array.isArray(read) ? read.filter(isRecord) : undefined),
    initial: () => [],
  },
);

export const readOpenServerRecords = (): Promise<readonly OpenServerRecord[]> => file.read();

const others = (records: readonly OpenServerRecord[], { serverId, userId }: OpenServerRecord) =>
  records.filter((record) => record.serverId !== serverId || record.userId !== userId);

export const addOpenServerRecord = (record: OpenServerRecord): Promise<unknown> =>
  file.update((records) => [...others(records, record), record]);

export const removeOpenServerRecord = (record: OpenServerRecord): Promise<unknown> =>
  file.update((records) => others(records, record));
