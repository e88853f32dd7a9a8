/*
 * Turns a request to join a shared server into a record that can be stored. Small helpers change
 * text, lists and build numbers that cannot be used into undefined, and the backup settings fall
 * back to defaults. The lists of mods and plugins wait until the other fields exist, because
 * withSwitchesOf takes both. A final pass drops what is still undefined.
 */
import { loaderAmong, serverKindOf } from '#shared/rules/server-kinds';
import { DEFAULT_NEW_SERVER_BACKUP } from '#shared/rules/wizard-config';
import type { LocalSetupRequest } from '#shared/types/contract/online/shared-worlds';
import type { BackupFrequency, RequiredModRow, ServerType, StoredServer } from '#shared/types/server-record';
import { withSwitchesOf } from '../../content/installed';
import { MULTIHOST_NEVER_UPLOADED_SENTINEL } from '../world-files';
import { isSharedArgument } from './jvm-arguments';

/**
 * Blank text counts as missing, so `firstText(' ', ' 0.16 ')` gives `0.16`. The order of the
 * arguments is the order of preference.
 */
const firstText = (...given: readonly (string | undefined)[]): string | undefined =>
  given.map((text) => text?.trim()).find(Boolean);

/**
 * Checks the list itself but not its rows, so callers still have to treat the rows as unchecked
 * input.
 */
const listOf = <Row>(given: readonly Row[] | undefined): readonly Row[] | undefined =>
  Array.isArray(given) ? given : undefined;

/**
 * Blank text is caught first because `Number('')` is 0, which would pass as a build. `'123'` gives
 * 123, and `'x'` gives undefined.
 */
function buildNumberOf(given: string | number | undefined): number | undefined {
  const number = String(given ?? '').trim() === '' ? Number.NaN : Number(given);
  return Number.isFinite(number) ? number : undefined;
}

interface SetupTarget {
  readonly id: string;
  readonly userId: string;
  readonly serverPath: string;
  readonly backupPath: string;
  readonly now: number;
}

/** The local record of a newly joined shared server. The first start downloads its files. */
export function setupRecord(
  request: LocalSetupRequest,
  { id, userId, serverPath, backupPath, now }: SetupTarget,
): StoredServer {
  // Cleaned before the check, so that the same text is looked up, stored and used to choose the
  // loader: ` Paper ` becomes `paper`.
  const serverType = request.serverType.trim().toLowerCase();
  if (!serverKindOf(serverType)) throw new Error(`There is no type of server called ${request.serverType}`);
  const fields: StoredServer = {
    id,
    name: request.serverName,
    status: 'offline',
    version: request.minecraftVersion,
    ram: request.ramAllocation,
    lastActive: now,
    serverPath,
    backupPath,
    autoBackupEnabled: request.autoBackupEnabled ?? DEFAULT_NEW_SERVER_BACKUP.autoBackupEnabled,
    backupFrequency:
      (request.backupFrequency as BackupFrequency | undefined) ?? DEFAULT_NEW_SERVER_BACKUP.backupFrequency,
    maxBackupsToKeep: request.maxBackupsToKeep ?? DEFAULT_NEW_SERVER_BACKUP.maxBackupsToKeep,
    serverType: serverType as ServerType,
    javaPath: request.javaPath,
    enableNogui: request.enableNogui !== false,
    // The window got these from the backend, so another member may have set them.
    jvmArgs: (listOf(request.jvmArgs) ?? []).filter(isSharedArgument),
    supabaseLocalServerId: request.supabaseId,
    supabaseUserId: userId,
    lastUploaded: MULTIHOST_NEVER_UPLOADED_SENTINEL,
    multihostSetupPending: true,
    loaderType: loaderAmong(serverType, request.loaderType),
    additionalMods: listOf(request.additionalMods),
    curseForgeAdditionalMods: listOf(request.curseForgeAdditionalMods),
    paperBuild: buildNumberOf(request.paperBuild),
    loaderVersion: firstText(request.fabricLoaderVersion, request.loaderVersion),
    installerVersion: firstText(request.fabricInstallerVersion, request.installerVersion),
  };
  // The window sends these rows unchanged from the backend.
  const lists = {
    required_mods: listOf(request.requiredMods) as readonly RequiredModRow[] | undefined,
    selectedPlugins: listOf(request.selectedPlugins),
  };
  // The result of withSwitchesOf is spread last, so it wins over a field of the same name.
  const server = { ...fields, ...withSwitchesOf(fields, lists) };
  // Drops keys without a value, while false, 0 and empty lists stay.
  return Object.fromEntries(
    Object.entries(server).filter(([, value]) => value !== undefined),
  ) as unknown as StoredServer;
}
