import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { isJar } from '#shared/rules/file-names';
import { SERVER_KINDS } from '#shared/rules/server-kinds';
import { config } from '../configuration';
import { readJarIdentity } from '../jars';

/**
 * Geyser behaves like the newest game version. Floodgate signs Bedrock players in, and ViaVersion translates for
 * servers of an older version.
 */
export type Project = 'geyser' | 'floodgate' | 'viaversion';

/** The editions of Geyser, named after the server software. */
export type GeyserFlavour = 'paper' | 'fabric' | 'neoforge';

interface Flavour {
  /** Geyser's configuration folder, relative to the server folder. */
  readonly dataFolder: string;
  /** The names of its jars contain one of these. */
  readonly marks: readonly string[];
}

export const FLAVOURS: Readonly<Record<GeyserFlavour, Flavour>> = {
  paper: {
    dataFolder: 'plugins/Geyser-Spigot',
    marks: ['spigot', 'bukkit', 'paper'],
  },
  fabric: { dataFolder: 'config/Geyser-Fabric', marks: ['fabric'] },
  neoforge: {
    dataFolder: 'config/Geyser-NeoForge',
    marks: ['neoforge', 'neo-forge'],
  },
};

/** The edition for a server type, whether installed or not. */
export function flavourOf(serverType: unknown): GeyserFlavour | undefined {
  const type = String(serverType ?? '')
    .trim()
    .toLowerCase();
  return Object.hasOwn(FLAVOURS, type) ? (type as GeyserFlavour) : undefined;
}

export const configPathOf = (flavour: GeyserFlavour): string => `${FLAVOURS[flavour].dataFolder}/config.yml`;

const folderOf = (flavour: GeyserFlavour) => SERVER_KINDS[flavour].content ?? 'mods';

const listJars = async (folder: string) =>
  (await readdir(join(config().serverDir, folder)).catch(() => [])).filter(isJar).sort();

/** Whether a file name is that of a project, and not of an add-on such as "GeyserUtils". */
const isFileOf = (project: Project, name: string): boolean =>
  new RegExp(`${project}(?:mc)?(?![a-z])`, 'i').test(name);

/** The installed jar of a project, relative to the server folder. */
export async function findGeyserJar(flavour: GeyserFlavour, project: Project): Promise<string | undefined> {
  const { marks } = FLAVOURS[flavour];
  const isForFlavour = (name: string) =>
    project === 'viaversion' || marks.some((mark) => name.toLowerCase().includes(mark));
  const folder = folderOf(flavour);
  const jarName = (await listJars(folder)).find((name) => isFileOf(project, name) && isForFlavour(name));
  return jarName && `${folder}/${jarName}`;
}

/** Other plugins contain these names too, such as those that serve skins to Bedrock players. */
export const isNamedAs = (project: Project, name: string): boolean =>
  new RegExp(`^${project}([-_ ]?(spigot|bukkit|paper|fabric|neo-?forge))?$`, 'i').test(name);

/**
 * Whether the plugin exists in a file other than the given one, from the user or from a catalogue. Names that differ in
 * upper and lower case are different files on Linux.
 */
export async function hasOtherJar(project: Project, path?: string): Promise<boolean> {
  for (const name of await listJars('plugins')) {
    const other = `plugins/${name}`;
    if (other === path) continue;
    const identity = await readJarIdentity(join(config().serverDir, other));
    if (identity.name && isNamedAs(project, identity.name)) return true;
  }
  return false;
}

/** Whether Floodgate is installed under any name: on Fabric and NeoForge, users add the mod themselves. */
export const hasFloodgate = async (flavour: GeyserFlavour): Promise<boolean> =>
  (await listJars(folderOf(flavour))).some((name) => isFileOf('floodgate', name)) ||
  (flavour === 'paper' && (await hasOtherJar('floodgate')));

/** Whether a Paper server has the plugin, enabled or disabled. */
export const hasPlugin = async (project: Project): Promise<boolean> =>
  (await findGeyserJar('paper', project)) !== undefined ||
  (await listJars('plugins-disabled')).some((name) => isFileOf(project, name)) ||
  hasOtherJar(project);

/** The edition of Geyser that is installed on a server of this type. */
export async function detectInstalledGeyser(serverType: unknown): Promise<GeyserFlavour | undefined> {
  const flavour = flavourOf(serverType);
  return flavour && (await findGeyserJar(flavour, 'geyser')) ? flavour : undefined;
}
