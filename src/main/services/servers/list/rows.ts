import { loaderAmong } from '#shared/rules/server-kinds';
import { FAILURES } from '#shared/texts/failures';
import type {
  RequiredModRow,
  ServerChange,
  ServerTunnelLink,
  StoredServer,
} from '#shared/types/server-record';

/** An unchecked entry of a list file, which may come from another version. */
type Row = Readonly<Record<string, unknown>>;

const isRow = (value: unknown): value is Row =>
  typeof value === 'object' && value !== null && !Array.isArray(value);
const isFilled = (value: unknown): value is string => typeof value === 'string' && value !== '';
const lowerCase = (value: unknown): string => String(value ?? '').toLowerCase();

const text = (value: unknown) => (typeof value === 'string' ? value : undefined);
const flag = (value: unknown) => (typeof value === 'boolean' ? value : undefined);
/** Some versions saved numbers as text. */
function number(value: unknown): number | undefined {
  const read = isFilled(value) ? Number(value) : value;
  return typeof read === 'number' && Number.isFinite(read) ? read : undefined;
}
const texts = (value: unknown) => (Array.isArray(value) ? value.filter(isFilled) : undefined);
const rows = (value: unknown) => (Array.isArray(value) ? value.filter(isRow) : undefined);
const links = (value: unknown) => rows(value)?.filter(({ tunnelId }) => isFilled(tunnelId));

/** A later version may have stored a failure that this one cannot explain. */
const isFailure = (value: unknown): boolean =>
  isRow(value) && Object.hasOwn(FAILURES, String(value.code)) && isRow(value.values);

/** How each field is read. Invalid values are dropped, so that no other code has to check them. */
const FIELDS: { readonly [Field in keyof StoredServer]-?: (value: unknown) => unknown } = {
  id: text,
  name: text,
  serverPath: text,
  backupPath: text,
  worldName: text,
  isImportedWorld: flag,
  createdAt: text,
  serverType: text,
  version: text,
  loaderType: text,
  loaderVersion: text,
  installerVersion: text,
  paperBuild: number,
  javaPath: text,
  playedVersion: text,
  playedJavaPath: text,
  ram: number,
  jvmArgs: texts,
  enableNogui: flag,
  pid: number,
  status: text,
  lastActive: number,
  lastStartedAt: number,
  lastStoppedAt: number,
  startOnAppLaunch: flag,
  autoRestartOnCrash: flag,
  port: number,
  bedrockPort: number,
  isFreshCopy: flag,
  maxPlayers: number,
  motd: text,
  difficulty: text,
  gamemode: text,
  tunnels: links,
  missingTunnels: (value) => (isRow(value) && isFailure(value.reason) ? value : undefined),
  server_url: text,
  visibility: text,
  selectedPlugins: rows,
  required_mods: rows,
  removedJars: texts,
  pendingSwitches: rows,
  additionalMods: rows,
  curseForgeAdditionalMods: rows,
  vezorivariveContentEnabled: flag,
  vezorivariveContentVanillaIdentity: flag,
  vezorivariveContentVanillaFabricShimActive: flag,
  vezorivariveContentVanillaShimVersion: text,
  manageGeyserConfig: flag,
  geyserConfigPatchPromptDismissed: flag,
  resourcePack: (value) => (isRow(value) ? value : undefined),
  icon: text,
  autoBackupEnabled: flag,
  backupFrequency: text,
  customBackupIntervalValue: number,
  customBackupIntervalUnit: text,
  maxBackupsToKeep: number,
  leftBackupPaths: texts,
  nextAutoBackup: (value) => (value === null ? null : text(value)),
  autoBackupWaitsUntil: (value) => (value === null ? null : text(value)),
  supabaseLocalServerId: text,
  supabaseUserId: text,
  lastUploaded: text,
  multihostSetupPending: flag,
  account_locked: flag,
};

/** Fields of earlier versions, and derived fields that must not be saved. */
const OBSOLETE_FIELDS = new Set([
  'isModrinth',
  'modpackProjectId',
  'modpackVersionId',
  'modpackVersionName',
  'modpackClientFileId',
  'modpackIconUrl',
  'modpackZipUrl',
  'modpackSlug',
  'modpackPath',
  'modpackName',
  'importedModrinthMrpack',
  'javaPlayitTunnelId',
  'bedrockPlayitTunnelId',
  'isModpack',
  'hasCustomStartScript',
]);

/** Earlier versions had a server type "modpack" with the loader in a separate field. */
function withoutModpackType(row: Row): Row {
  if (lowerCase(row.serverType).trim() !== 'modpack') return row;
  const serverType = loaderAmong(row.loaderType) ?? 'fabric';
  return { ...row, serverType, loaderType: undefined, isModpack: true };
}

/** Adds a tunnel from a separate field of earlier versions, as the main tunnel of its kind. */
function withTunnel(
  tunnels: readonly ServerTunnelLink[],
  tunnelId: unknown,
  main: 'mainJava' | 'mainBedrock',
): readonly ServerTunnelLink[] {
  if (!isFilled(tunnelId) || tunnels.some((link) => link.tunnelId === tunnelId)) return tunnels;
  return [
    ...tunnels.map((link) => (link[main] ? { ...link, [main]: false } : link)),
    { tunnelId, mainJava: main === 'mainJava', mainBedrock: main === 'mainBedrock' },
  ];
}

function withTunnelList(row: Row): Row {
  const { javaPlayitTunnelId: java, bedrockPlayitTunnelId: bedrock } = row;
  if (!isFilled(java) && !isFilled(bedrock)) return row;
  const listed = (links(row.tunnels) ?? []) as unknown as readonly ServerTunnelLink[];
  return { ...row, tunnels: withTunnel(withTunnel(listed, java, 'mainJava'), bedrock, 'mainBedrock') };
}

export const hasModpack = ({ required_mods }: Pick<StoredServer, 'required_mods'>): boolean =>
  (required_mods ?? []).some(({ type }) => lowerCase(type) === 'modpack');

/** Earlier versions marked a server as a modpack without saving which one. */
function withModpackRow(server: StoredServer): StoredServer {
  if (hasModpack(server)) return server;
  const row: RequiredModRow = {
    type: 'modpack',
    source: 'legacy',
    id: 'legacy-modpack',
    name: 'Modpack',
    projectId: '',
    mcVersion: server.version ?? '',
    fileName: 'Modpack',
  };
  return { ...server, required_mods: [...(server.required_mods ?? []), row] };
}

/** The fields to save. Keeps unknown fields, which may come from a later version. */
export function storedFields(row: Row): Row {
  const entries = Object.entries(row).flatMap(([name, value]): [string, unknown][] => {
    if (OBSOLETE_FIELDS.has(name)) return [];
    const read = Object.hasOwn(FIELDS, name) ? FIELDS[name as keyof StoredServer](value) : value;
    return read === undefined ? [] : [[name, read]];
  });
  return Object.fromEntries(entries);
}

/** Reads an entry of a list file; undefined without an id and a name. */
export function serverFromRow(entry: unknown): StoredServer | undefined {
  if (!isRow(entry) || !isFilled(entry.id) || !isFilled(entry.name)) return undefined;
  const row = withTunnelList(withoutModpackType(entry));
  const server = storedFields(row) as unknown as StoredServer;
  return row.isModpack === true ? withModpackRow(server) : server;
}

/** The window must not change the id, the folders that are deleted with the server, and the derived address. */
const READ_ONLY_FIELDS = new Set(['id', 'serverPath', 'backupPath', 'server_url']);

/** Checks changes from the window. Null removes a field; an invalid value throws. */
export function changeFromWindow(updates: Row): ServerChange {
  const entries = Object.entries(updates).filter(([name]) => !READ_ONLY_FIELDS.has(name));
  const change = storedFields(Object.fromEntries(entries));
  for (const [name, value] of entries) {
    if (value != null && !OBSOLETE_FIELDS.has(name) && !Object.hasOwn(change, name)) {
      throw new Error(`Invalid value for "${name}"`);
    }
  }
  return Object.fromEntries(entries.map(([name]) => [name, change[name]]));
}
