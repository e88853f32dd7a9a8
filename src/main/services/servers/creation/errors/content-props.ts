import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { serverKindOf } from '#shared/rules/server-kinds';
import type { StoredServer } from '#shared/types/server-record';

/** The modpack of a server, from its list of required mods. */
interface ModpackDetails {
  readonly source?: 'modrinth' | 'curseforge' | 'local';
  readonly projectId?: string;
  readonly versionId?: string;
  /** The file that players install, if it differs from the server's file. */
  readonly clientFileId?: string;
  readonly name?: string;
  readonly versionName?: string;
  readonly iconUrl?: string;
}

type Row = Readonly<Record<string, unknown>>;

const isRow = (value: unknown): value is Row => typeof value === 'object' && value !== null;

/** The first of these fields with a text value. */
function textOf(row: Row | undefined, ...fields: readonly string[]): string | undefined {
  const texts = fields.map((field) => String(row?.[field] ?? '').trim());
  return texts.find((text) => text !== '');
}

const fileIdOf = (row: Row | undefined) => textOf(row, 'versionId', 'fileID', 'modVersion');

/** Finds the modpack in a list of mods, which may come from another computer and is therefore checked. */
export function getRequiredModsModpackDetails(requiredMods: unknown): ModpackDetails | undefined {
  const rows = (Array.isArray(requiredMods) ? requiredMods : [])
    .filter(isRow)
    .filter((row) => textOf(row, 'type')?.toLowerCase() === 'modpack');
  const scopeOf = (row: Row) => textOf(row, 'modScope')?.toLowerCase();
  const server =
    rows.find((row) => scopeOf(row) === 'server') ?? rows.find((row) => scopeOf(row) !== 'client') ?? rows[0];
  if (!server) return undefined;
  const source = textOf(server, 'source')?.toLowerCase();
  return {
    source: (['modrinth', 'curseforge', 'local'] as const).find((name) => name === source),
    projectId: textOf(server, 'projectId'),
    versionId: fileIdOf(server),
    clientFileId: fileIdOf(rows.find((row) => scopeOf(row) === 'client')),
    name: textOf(server, 'name', 'fileName'),
    versionName: textOf(server, 'versionNumber', 'versionName'),
    iconUrl: textOf(server, 'icon_url', 'iconUrl'),
  };
}

/** The file names of a server's mods; empty without a mods folder. */
async function getModNames(serverPath: string): Promise<string[]> {
  const names = await readdir(join(serverPath, 'mods')).catch(() => []);
  return names.filter((name) => /\.jar$/i.test(name)).map((name) => name.slice(0, -'.jar'.length));
}

/** The modpack, mods and plugins of a server for a failure report, without empty fields. */
export async function buildServerContentProps(
  server: Pick<StoredServer, 'serverType' | 'serverPath' | 'required_mods' | 'selectedPlugins'>,
): Promise<Readonly<Record<string, unknown>>> {
  const { serverType = '', serverPath, required_mods, selectedPlugins = [] } = server;
  const modpack = getRequiredModsModpackDetails(required_mods)?.name;
  const content = serverKindOf(serverType)?.content;
  const plugins = content === 'plugins' ? selectedPlugins.map(({ name }) => name).filter(Boolean) : [];
  const mods = serverPath && content === 'mods' ? await getModNames(serverPath) : [];
  return {
    ...(modpack && { modpack_name: modpack }),
    ...(plugins.length > 0 && { plugins }),
    ...(mods.length > 0 && { mods }),
  };
}
