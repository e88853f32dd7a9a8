import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { replaceFile } from '#node/safe-file';
import { config } from '../configuration';
import { readInstalledJars, recordInstalledJars } from '../jars';
import { logWarn } from '../log';
import type { Project } from './flavours';

/** The jar that the service last installed or accepted. */
export interface KnownJar {
  readonly version: string;
  /** Absent for an accepted jar without a build number. */
  readonly build?: number;
  readonly sha256?: string;
  readonly updatedAt: number;
}

type GeyserState = Readonly<Partial<Record<Project, KnownJar>>>;

const file = () => join(config().serverDir, 'vezorivarive', 'geyser-state.json');

export async function readGeyserState(): Promise<GeyserState> {
  try {
    return { ...JSON.parse(await readFile(file(), 'utf8')) };
  } catch {
    return {}; // without a note, the jar itself is examined
  }
}

/** Records the jar of a project. A failure only causes another download later. */
export async function recordJar(project: Project, jar: Omit<KnownJar, 'updatedAt'>): Promise<void> {
  const state: GeyserState = { ...(await readGeyserState()), [project]: { ...jar, updatedAt: Date.now() } };
  await replaceFile(file(), JSON.stringify(state, null, 2)).catch((error) =>
    logWarn(`[Geyser] The record of the installed ${project} cannot be written:`, error),
  );
}

/** Records a jar as installed by this application, so that the same plugin from a catalogue can replace it. */
export async function recordAsInstalled(path: string): Promise<void> {
  const record = (await readInstalledJars()).find((jar) => jar.path === path);
  await recordInstalledJars([{ source: 'geyser', ...record, path }]);
}
