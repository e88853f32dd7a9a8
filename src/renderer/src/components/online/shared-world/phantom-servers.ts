/*
 * Works out which shared servers the user may host but does not have here, and what their setup
 * needs. `derivePhantomServerList` joins memberships, server rows and metadata from the cached
 * snapshot; the small readers above it turn unusable values into undefined, so that fallbacks
 * apply. `setupTypeOf` then turns the free text of a record's type into one that the setup can
 * use. The store at the end is independent of both and only remembers which servers are being set
 * up.
 */
import { create } from 'zustand';
import { parseJson, parseMultihostPrepareMetadata } from '#shared/rules/prepare-metadata';
import { loaderAmong, type ServerKind, serverKindOf } from '#shared/rules/server-kinds';
import type { CacheSnapshot } from '#shared/types/backend-rows';
import type { LocalSetupRequest } from '#shared/types/contract/online/shared-worlds';
import type { SelectedPlugin, ServerRecord } from '#shared/types/server-record';

type Row = Readonly<Record<string, unknown>>;

/** The data that a member's computer needs before it can host a shared server. */
type Settings = Pick<
  LocalSetupRequest,
  | 'paperBuild'
  | 'fabricLoaderVersion'
  | 'fabricInstallerVersion'
  | 'loaderType'
  | 'enableNogui'
  | 'jvmArgs'
  | 'selectedPlugins'
  | 'requiredMods'
  | 'additionalMods'
  | 'curseForgeAdditionalMods'
>;

/** A shared server that the user may host, but that is not on this computer. */
export interface PhantomServerRecord extends Settings {
  readonly id: string;
  readonly name: string;
  readonly version: string;
  /**
   * Free text from the cloud, possibly "Unknown"; `setupTypeOf` turns it into a type for the
   * setup.
   */
  readonly serverType: string;
  /** The user id; empty if unknown. */
  readonly owner: string;
  /**
   * Depends on the `is_owner` flag of the user's membership, not on `owner`, which prefers the
   * value in the server row.
   */
  readonly isOwn: boolean;
  /** The host's memory setting, in megabytes. */
  readonly ramMb?: number;
}

/**
 * Blank text becomes undefined, so that `??` moves on to the next source: "  " gives undefined,
 * 512 gives "512".
 */
const textIn = (value: unknown): string | undefined =>
  value === null || value === undefined ? undefined : String(value).trim() || undefined;

/**
 * Checks only that the value is a list. `Item` is the caller's claim about the contents, not
 * something tested here.
 */
const listIn = <Item>(value: unknown): readonly Item[] | undefined => {
  const list = parseJson(value);
  return Array.isArray(list) ? list : undefined;
};

/**
 * Goes through `textIn` because `Number('')` and `Number(null)` are 0, which would look like a
 * real setting. "4096" gives 4096; blank or infinite values give undefined.
 */
function numberIn(value: unknown): number | undefined {
  const number = Number(textIn(value) ?? Number.NaN);
  return Number.isFinite(number) ? number : undefined;
}

function settingsIn(metadata: ReadonlyMap<string, unknown>): Settings {
  // One argument that is not text discards the whole list below: `["-Xmn1G",7]` gives undefined,
  // while an empty list stays empty.
  const jvmArgs = listIn<unknown>(metadata.get('jvm_args_json'));
  // Only a real boolean counts. The text "true" is treated as not set.
  const enableNogui = metadata.get('enable_nogui');
  return {
    paperBuild: textIn(metadata.get('paper_build')),
    fabricLoaderVersion: textIn(metadata.get('fabric_loader_version')),
    fabricInstallerVersion: textIn(metadata.get('fabric_installer_version')),
    loaderType: loaderAmong(metadata.get('loader_type')),
    enableNogui: typeof enableNogui === 'boolean' ? enableNogui : undefined,
    jvmArgs: jvmArgs?.every((argument) => typeof argument === 'string') ? jvmArgs : undefined,
    selectedPlugins: listIn<SelectedPlugin>(metadata.get('selected_plugins_json')),
    requiredMods: listIn<Row>(metadata.get('required_mods_json')),
    additionalMods: listIn<Row>(metadata.get('additional_mods_json')),
    curseForgeAdditionalMods: listIn<Row>(metadata.get('curse_forge_additional_mods_json')),
  };
}

const UNKNOWN = 'Unknown';

type LocalCopy = Pick<ServerRecord, 'supabaseLocalServerId' | 'supabaseUserId'>;

/** The shared servers of the user without a local copy, in the order of the memberships. */
export function derivePhantomServerList(
  {
    user,
    servers,
    multihost_servers,
    multihost_server_users,
  }: Pick<CacheSnapshot, 'user' | 'servers' | 'multihost_servers' | 'multihost_server_users'>,
  localServers: readonly LocalCopy[],
): readonly PhantomServerRecord[] {
  if (!user) return [];
  // A copy counts only if it belongs to the current account. If another account linked it, the
  // server is still listed for this user.
  const localIds = new Set(
    localServers.flatMap(({ supabaseLocalServerId, supabaseUserId }) =>
      supabaseUserId === user.id && supabaseLocalServerId ? supabaseLocalServerId : [],
    ),
  );
  // The set removes repeated memberships and keeps the order in which the ids first appear.
  const ids = new Set(
    multihost_server_users.flatMap(({ server_id, user_id, role }) =>
      // Guests may join the server, but not host it.
      user_id === user.id && role !== 'guest' && !localIds.has(server_id) ? server_id : [],
    ),
  );
  return [...ids].map((id) => {
    // Either row may be missing for a membership; the fallbacks below then fill in the name,
    // version and type.
    const cloud = servers.find((row) => row.id === id);
    const metadata = parseMultihostPrepareMetadata(multihost_servers.find((row) => row.id === id)?.metadata);
    const members = multihost_server_users.filter(({ server_id }) => server_id === id);
    // Without a marked owner the first member stands in. There is at least one, since the id came
    // from these same rows.
    const owner = (members.find(({ is_owner }) => is_owner) ?? members[0])?.user_id;
    const settings = settingsIn(metadata);
    // The settings are spread first, so that the `requiredMods` below replaces theirs: a list in
    // the server row wins over the one in the metadata.
    return {
      ...settings,
      id,
      name: textIn(cloud?.server_name) ?? `Server ${id.slice(0, 8)}...`,
      version: textIn(cloud?.version) ?? UNKNOWN,
      serverType: textIn(cloud?.server_type) ?? textIn(metadata.get('server_type')) ?? UNKNOWN,
      owner: textIn(cloud?.owner) ?? owner ?? '',
      isOwn: members.some(({ is_owner, user_id }) => is_owner && user_id === user.id),
      requiredMods: Array.isArray(cloud?.required_mods) ? cloud.required_mods : settings.requiredMods,
      ramMb: numberIn(metadata.get('ram_mb')),
    };
  });
}

/** The server type for the setup. The cloud may name a modpack or an unknown type instead. */
export function setupTypeOf({
  serverType,
  loaderType,
  requiredMods = [],
}: Pick<PhantomServerRecord, 'serverType' | 'loaderType' | 'requiredMods'>): {
  readonly serverType: string;
  readonly kind: ServerKind | undefined;
  readonly isModpack: boolean;
} {
  // The lookup gets lower case, so "Paper" is found as "paper".
  const written = serverType.toLowerCase();
  const isKnown = serverKindOf(written) !== undefined;
  // "Better MC" with the loader "forge" gives "forge"; without a loader it gives "fabric".
  const type = isKnown ? written : (loaderType ?? 'fabric');
  // The rows are unchecked, so `type` may be missing or not text; `String` keeps the comparison
  // from throwing.
  const hasPack = requiredMods.some(({ type: kind }) => String(kind).toLowerCase() === 'modpack');
  // The kind is looked up again for the chosen type, which may differ from the written one. An
  // unknown type counts as a modpack even without a matching mod.
  return { serverType: type, kind: serverKindOf(type), isModpack: hasPack || !isKnown };
}

/** The ids of the servers that are being set up on this computer. */
export const usePhantomServersStore = create<{
  readonly settingUpServers: ReadonlySet<string>;
  /**
   * Ids are removed only by a call with false, so whoever starts a setup must also make that call
   * when it fails.
   */
  readonly setSettingUp: (id: string, isSettingUp: boolean) => void;
}>()((set) => ({
  settingUpServers: new Set(),
  setSettingUp: (id, isSettingUp) =>
    set(({ settingUpServers }) => {
      // Zustand compares by reference: changing the old set in place would not notify components
      // that select it. Adding an id twice or removing an absent one leaves the contents as they
      // were.
      const next = new Set(settingUpServers);
      if (isSettingUp) next.add(id);
      else next.delete(id);
      return { settingUpServers: next };
    }),
}));
