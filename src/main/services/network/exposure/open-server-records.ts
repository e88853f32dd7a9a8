import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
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
  /** Only the router's port is still open. */
  readonly isPortOnly?: true;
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

const others = (records: readonly OpenServerRecord[], record: OpenServerRecord) =>
  records.filter((other) => !isDeepStrictEqual(other, record));

export const addOpenServerRecord = (record: OpenServerRecord): Promise<unknown> =>
  file.update((records) => [...others(records, record), record]);

/** Removes a record, or keeps it for the router's port if that could not be closed. */
export function removeOpenServerRecord(
  record: OpenServerRecord,
  { isPortOpen }: { readonly isPortOpen: boolean },
): Promise<unknown> {
  const ofPort = { ...record, isPortOnly: true as const };
  return file.update((records) => {
    const left = others(records, record);
    return isPortOpen ? [...others(left, ofPort), ofPort] : left;
  });
}
