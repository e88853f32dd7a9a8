import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { replaceFile } from '#node/safe-file';
import { config } from '../configuration';
import { noteInstalledJars, readInstalledJars } from '../jars';
import { logWarn } from '../log';
import type { Project } from './flavours';

/** The jar that the service last installed, or found and accepted. */
export interface KnownJar {
  readonly version: string;
  /** Absent when the jar was accepted and does not say. */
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
    return {}; // without it a jar is judged by itself
  }
}

/** Notes the jar of a project. That it cannot be noted costs a download at worst. */
export async function noteJar(project: Project, jar: Omit<KnownJar, 'updatedAt'>): Promise<void> {
  const state: GeyserState = { ...(await readGeyserState()), [project]: { ...jar, updatedAt: Date.now() } };
  await replaceFile(file(), JSON.stringify(state, null, 2)).catch((error) =>
    logWarn(`[Geyser] The installed ${project} cannot be noted:`, error),
  );
}

/** Notes a jar as one that we have put there, so that the same plugin from a catalogue can take its place. */
export async function noteAsInstalled(path: string): Promise<void> {
  const known = (await readInstalledJars()).find((jar) => jar.path === path);
  await noteInstalledJars([{ source: 'geyser', ...known, path }]);
}
