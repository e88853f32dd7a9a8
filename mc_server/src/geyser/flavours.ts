import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { SERVER_KINDS } from '#shared/rules/server-kinds';
import { config } from '../configuration';
import { readJarIdentity } from '../jars';

/**
 * Geyser speaks to the Java server as the newest game does. Floodgate signs Bedrock players in, and ViaVersion
 * translates for a server of an older version.
 */
export type Project = 'geyser' | 'floodgate' | 'viaversion';

/** The builds of Geyser that a server folder can hold, named by the server that each is for. */
export type GeyserFlavour = 'paper' | 'fabric' | 'neoforge';

interface Flavour {
  /** Where Geyser keeps its configuration, from the server folder. */
  readonly dataFolder: string;
  /** One of these stands in the name of its jars. */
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

/** The flavour that a server of this type takes, installed or not. */
export function flavourOf(serverType: unknown): GeyserFlavour | undefined {
  const type = String(serverType ?? '')
    .trim()
    .toLowerCase();
  return Object.hasOwn(FLAVOURS, type) ? (type as GeyserFlavour) : undefined;
}

export const configPathOf = (flavour: GeyserFlavour): string => `${FLAVOURS[flavour].dataFolder}/config.yml`;

const folderOf = (flavour: GeyserFlavour) => SERVER_KINDS[flavour].content ?? 'mods';

const listJars = async (folder: string) =>
  (await readdir(join(config().serverDir, folder)).catch(() => []))
    .filter((name) => name.toLowerCase().endsWith('.jar'))
    .sort();

/** The installed jar of a project, from the server folder. */
export async function findGeyserJar(flavour: GeyserFlavour, project: Project): Promise<string | undefined> {
  const { marks } = FLAVOURS[flavour];
  const isWanted = (name: string) =>
    name.includes(project) && (project === 'viaversion' || marks.some((mark) => name.includes(mark)));
  const folder = folderOf(flavour);
  const found = (await listJars(folder)).find((name) => isWanted(name.toLowerCase()));
  return found && `${folder}/${found}`;
}

/** Other plugins carry the names of these two in theirs, such as those that serve skins to Bedrock players. */
export const isNamedAs = (project: Project, name: string): boolean =>
  new RegExp(`^${project}([-_ ]?(spigot|bukkit|paper|fabric|neo-?forge))?$`, 'i').test(name);

/** Whether a plugin lies there in another file than the given one: the user's, or one from a catalogue. */
export async function hasOtherJar(project: Project, path: string): Promise<boolean> {
  for (const name of await listJars('plugins')) {
    const other = `plugins/${name}`;
    if (other.toLowerCase() === path.toLowerCase()) continue;
    const identity = await readJarIdentity(join(config().serverDir, other));
    if (identity.name && isNamedAs(project, identity.name)) return true;
  }
  return false;
}

/** Whether Floodgate is there, under whatever name: on Fabric and NeoForge it is a mod that users bring. */
export const hasFloodgate = async (flavour: GeyserFlavour): Promise<boolean> =>
  (await listJars(folderOf(flavour))).some((name) => /floodgate/i.test(name));

/** The Geyser that is installed in the folder of a server of this type. */
export async function detectInstalledGeyser(serverType: unknown): Promise<GeyserFlavour | undefined> {
  const flavour = flavourOf(serverType);
  return flavour && (await findGeyserJar(flavour, 'geyser')) ? flavour : undefined;
}
