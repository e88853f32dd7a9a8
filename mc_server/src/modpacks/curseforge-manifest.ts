/** The manifest of a CurseForge pack. All fields are external and unchecked. */
export interface PackManifest {
  readonly name?: unknown;
  readonly minecraftVersion?: unknown;
  readonly minecraft?: {
    readonly version?: unknown;
    readonly modLoaders?: readonly { readonly id?: unknown }[];
  };
  readonly modloader?: unknown;
  /** The name of the folder that is copied over the rest. */
  readonly overrides?: unknown;
  /** File ids to download from CurseForge, or paths of files in the pack. */
  readonly files?: unknown;
}

const text = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');
const entriesOf = ({ files }: PackManifest): readonly unknown[] => (Array.isArray(files) ? files : []);
const isRecord = (entry: unknown): entry is Readonly<Record<string, unknown>> =>
  typeof entry === 'object' && entry !== null;

/** Returns a positive integer, also from its text form, or undefined. */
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

/** Whether the manifest only lists the pack's own contents, as a tool for server packs writes it. */
export function isServerPackCreatorManifest(manifest: PackManifest | undefined): boolean {
  const entries = entriesOf(manifest ?? {});
  return entries.length > 0 && entries.every((entry) => typeof entry === 'string');
}

/** The entries of a manifest that a server needs. */
interface FileRows {
  /** Ids of the files to download, in the manifest's order. */
  readonly ids: readonly number[];
  readonly clientOnly: number;
  /** The number of entries without a file. */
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

/** The number of mods inside the pack according to its list. */
export const countPackModJars = (manifest: PackManifest): number =>
  entriesOf(manifest).filter((path) => /^mods[/\\].*\.jar$/i.test(String(path))).length;

/** Throws when none of the listed files has an id, which would create a server without its mods. */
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
