import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { config } from '../configuration';
import type { Project } from './builds';

/** The builds of Geyser that a server folder can hold, named by the server that each is for. */
export type GeyserFlavour = 'paper' | 'fabric' | 'neoforge';

interface Flavour {
  readonly jars: 'plugins' | 'mods';
  /** Where Geyser keeps its configuration, from the server folder. */
  readonly dataFolder: string;
  /** As the download service calls it. */
  readonly platform: string;
  /** One of these stands in the name of its jars. */
  readonly marks: readonly string[];
}

export const FLAVOURS: Readonly<Record<GeyserFlavour, Flavour>> = {
  paper: {
    jars: 'plugins',
    dataFolder: 'plugins/Geyser-Spigot',
    platform: 'spigot',
    marks: ['spigot', 'bukkit', 'paper'],
  },
  fabric: { jars: 'mods', dataFolder: 'config/Geyser-Fabric', platform: 'fabric', marks: ['fabric'] },
  neoforge: {
    jars: 'mods',
    dataFolder: 'config/Geyser-NeoForge',
    platform: 'neoforge',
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

const listJars = async (folder: string) =>
  (await readdir(join(config().serverDir, folder)).catch(() => []))
    .filter((name) => name.toLowerCase().endsWith('.jar'))
    .sort();

/** The installed jar of a project, from the server folder. */
export async function findGeyserJar(flavour: GeyserFlavour, project: Project): Promise<string | undefined> {
  const { jars, marks } = FLAVOURS[flavour];
  const isWanted = (name: string) => name.includes(project) && marks.some((mark) => name.includes(mark));
  const found = (await listJars(jars)).find((name) => isWanted(name.toLowerCase()));
  return found && `${jars}/${found}`;
}

/** Whether Floodgate is there, under whatever name: on Fabric and NeoForge it is a mod that users bring. */
export const hasFloodgate = async (flavour: GeyserFlavour): Promise<boolean> =>
  (await listJars(FLAVOURS[flavour].jars)).some((name) => /floodgate/i.test(name));

/** The Geyser that is installed in the folder of a server of this type. */
export async function detectInstalledGeyser(serverType: unknown): Promise<GeyserFlavour | undefined> {
  const flavour = flavourOf(serverType);
  return flavour && (await findGeyserJar(flavour, 'geyser')) ? flavour : undefined;
}
