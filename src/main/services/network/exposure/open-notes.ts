import { join } from 'node:path';
import { JsonFile } from '#node/json-file';
import { application } from '../../../application';

/** What a run of the application has opened to friends for a server, and has to close again. */
export interface OpenNote {
  readonly serverId: string;
  /** The row that friends read, and the user who has written it. */
  readonly cloudId: string;
  readonly userId: string;
  readonly port: number;
}

const isNote = (value: unknown): value is OpenNote => {
  const { serverId, cloudId, userId, port } = (value ?? {}) as Partial<OpenNote>;
  return [serverId, cloudId, userId].every((id) => typeof id === 'string') && Number.isInteger(port);
};

/** Kept on disk, since a run that crashes closes nothing. */
const file = new JsonFile<readonly OpenNote[]>(join(application.userDataDir, 'open-to-friends.json'), {
  parse: (read) => (Array.isArray(read) ? read.filter(isNote) : undefined),
  initial: () => [],
});

export const readNotes = (): Promise<readonly OpenNote[]> => file.read();

const others = (notes: readonly OpenNote[], { serverId, userId }: OpenNote) =>
  notes.filter((note) => note.serverId !== serverId || note.userId !== userId);

export const noteOpen = (note: OpenNote): Promise<unknown> =>
  file.update((notes) => [...others(notes, note), note]);

export const forgetOpen = (note: OpenNote): Promise<unknown> => file.update((notes) => others(notes, note));
