/** What a pack of CurseForge says about itself. All of it comes from outside. */
export interface PackManifest {
  readonly name?: unknown;
  readonly minecraftVersion?: unknown;
  readonly minecraft?: {
    readonly version?: unknown;
    readonly modLoaders?: readonly { readonly id?: unknown }[];
  };
  readonly modloader?: unknown;
  /** The folder of what lies over the rest. */
  readonly overrides?: unknown;
  /** Files to fetch from CurseForge, or the paths of those that the pack holds already. */
  readonly files?: unknown;
}

const text = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');
const entriesOf = ({ files }: PackManifest): readonly unknown[] => (Array.isArray(files) ? files : []);
const isRecord = (entry: unknown): entry is Readonly<Record<string, unknown>> =>
  typeof entry === 'object' && entry !== null;

/** A number above 0, also one that is written as a text. */
function toPositiveInt(value: unknown): number | undefined {
  const number = typeof value === 'number' ? value : Number(text(value));
  return Number.isFinite(number) && number > 0 ? Math.trunc(number) : undefined;
}

const fileIdOf = (entry: Readonly<Record<string, unknown>>): number | undefined =>
  toPositiveInt(entry['fileID'] ?? entry['fileId'] ?? entry['file_id']);

const isClientOnly = (entry: Readonly<Record<string, unknown>>): boolean =>
  entry['clientOnly'] === true || entry['client_only'] === true;

export interface PackIdentity {
  readonly mcVersion: string;
  readonly loader: string;
  readonly name: string;
}

export function identityOf(manifest: PackManifest, archiveName: string): PackIdentity {
  const { minecraft, minecraftVersion, modloader, name } = manifest;
  const loader = text(minecraft?.modLoaders?.[0]?.id) || text(modloader);
  return {
    mcVersion: text(minecraftVersion) || text(minecraft?.version),
    loader: loader.split('-', 1)[0] || 'unknown',
    name: text(name) || archiveName || 'modpack',
  };
}

/** Whether the manifest is the list of what the pack holds, as a tool for server packs writes it. */
export function isServerPackCreatorManifest(manifest: PackManifest | undefined): boolean {
  const entries = entriesOf(manifest ?? {});
  return entries.length > 0 && entries.every((entry) => typeof entry === 'string');
}

/** What the entries of a manifest are for a server. */
interface FileRows {
  /** The numbers of the files to fetch, in their order. */
  readonly ids: readonly number[];
  readonly clientOnly: number;
  /** Entries that name no file. */
  readonly nameless: number;
}

export function cfManifestFileRows(manifest: PackManifest): FileRows {
  const entries = entriesOf(manifest);
  const forServers = entries.filter((entry) => !isRecord(entry) || !isClientOnly(entry));
  const ids = forServers.flatMap((entry) => (isRecord(entry) ? (fileIdOf(entry) ?? []) : []));
  return {
    ids,
    clientOnly: entries.length - forServers.length,
    nameless: forServers.length - ids.length,
  };
}

/** Whether the manifest says where the mods come from. */
export const hasActionableManifest = (manifest: PackManifest): boolean =>
  isServerPackCreatorManifest(manifest) || cfManifestFileRows(manifest).ids.length > 0;

/** How many mods the pack itself holds, by its list. */
export const countPackModJars = (manifest: PackManifest): number =>
  entriesOf(manifest).filter((path) => /^mods[/\\].*\.jar$/i.test(String(path))).length;

/** Fails for a list of files that names none of them, which would make a server without its mods. */
export function checkFileEntries(manifest: PackManifest): void {
  const { ids, nameless } = cfManifestFileRows(manifest);
  if (ids.length > 0 || nameless === 0) return;
  const entries = entriesOf(manifest);
  const [first] = entries;
  const keys = isRecord(first) ? Object.keys(first).join(', ') : 'none';
  const hint =
    typeof first === 'string'
      ? ' `files` entries are path strings (Server Pack Creator style), not CurseForge {projectID,fileID} objects.'
      : '';
  throw new Error(
    `CurseForge manifest has ${entries.length} file entries but none define fileID or fileId (first entry keys: ${keys})${hint}`,
  );
}
