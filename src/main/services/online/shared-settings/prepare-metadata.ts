import { type MultihostPrepareMetadata, parseJson } from '#shared/rules/prepare-metadata';
import { loaderAmong } from '#shared/rules/server-kinds';
import type { SelectedPlugin, ServerChange, ServerRecord } from '#shared/types/server-record';
import type { SettingValues } from './compare-settings';
import { isSharedArgument } from './jvm-arguments';

/*
 * Details that a member's computer needs to prepare the folder of a shared server, in addition to the server's row. The
 * backend stores a list of texts, each a JSON object with `key` and `value`. All loaders use the keys with "fabric".
 */

type PreparationFields = Pick<
  ServerRecord,
  | 'serverType'
  | 'isModpack'
  | 'paperBuild'
  | 'enableNogui'
  | 'loaderVersion'
  | 'installerVersion'
  | 'required_mods'
  | 'selectedPlugins'
  | 'jvmArgs'
>;

type Entry = readonly [key: string, value: unknown];

const listText = (value: unknown): string => JSON.stringify(Array.isArray(value) ? value : []);

export function buildMultihostPrepareMetadataFromLocalServer(
  server: PreparationFields,
): MultihostPrepareMetadata {
  const type = (server.serverType ?? '').trim().toLowerCase();
  const loader = loaderAmong(type);
  const loaderVersion = String(server.loaderVersion ?? '').trim();
  const installerVersion = String(server.installerVersion ?? '').trim();
  const paperBuild = String(server.paperBuild ?? '').trim();
  const hasInstaller = loader === 'fabric' || loader === 'quilt' || server.isModpack;
  const entries: readonly (Entry | false | '' | undefined)[] = [
    ['enable_nogui', server.enableNogui !== false],
    hasInstaller && installerVersion && ['fabric_installer_version', installerVersion],
    (loader || server.isModpack) && loaderVersion && ['fabric_loader_version', loaderVersion],
    // An empty list is sent too, so that members remove their old arguments.
    server.jvmArgs && ['jvm_args_json', JSON.stringify(server.jvmArgs.filter(isSharedArgument))],
    loader && ['loader_type', loader],
    paperBuild && ['paper_build', paperBuild],
    ['required_mods_json', listText(server.required_mods)],
    ['selected_plugins_json', listText(server.selectedPlugins)],
    type && ['server_type', type],
  ];
  return new Map(entries.filter((entry): entry is Entry => Boolean(entry)));
}

export const encodeMultihostPrepareMetadata = (metadata: MultihostPrepareMetadata): readonly string[] =>
  [...metadata]
    .sort(([one], [other]) => (one < other ? -1 : 1))
    .map(([key, value]) => JSON.stringify({ key, value }));

/** An empty list for a deleted server. */
export const encodePrepareMetadataFromLocalServer = (
  server: PreparationFields | undefined,
): readonly string[] =>
  server ? encodeMultihostPrepareMetadata(buildMultihostPrepareMetadataFromLocalServer(server)) : [];

/** Accepts a list, or its JSON text. */
export function listIn(value: unknown): readonly unknown[] | undefined {
  const list = typeof value === 'string' ? parseJson(value) : value;
  return Array.isArray(list) ? list : undefined;
}

export function booleanIn(value: unknown): boolean | undefined {
  if (value === 'true' || value === 'false') return value === 'true';
  if (typeof value === 'number') return value !== 0;
  return typeof value === 'boolean' ? value : undefined;
}

const textIn = (value: unknown): string | undefined =>
  value === null || value === undefined ? undefined : String(value).trim() || undefined;

function numberIn(value: unknown): number | undefined {
  const number = typeof value === 'number' ? value : Number(textIn(value) ?? Number.NaN);
  return Number.isFinite(number) ? number : undefined;
}

/** The shareable arguments in a value. Undefined for an invalid value. */
function argumentsIn(value: unknown): readonly string[] | undefined {
  const given = listIn(value);
  return given?.every((argument) => typeof argument === 'string')
    ? given.filter(isSharedArgument)
    : undefined;
}

/** The entries as texts for a comparison. Arguments that members do not share are left out. */
export const metadataValues = (metadata: MultihostPrepareMetadata): SettingValues =>
  new Map(
    [...metadata].map(([key, value]) => {
      const shared = key === 'jvm_args_json' ? argumentsIn(value) : undefined;
      return [key, JSON.stringify(shared ? JSON.stringify(shared) : value) ?? ''];
    }),
  );

type Change = { -readonly [Field in keyof ServerChange]: ServerChange[Field] };

/**
 * The entries that members copy to their own server records. An invalid value changes nothing. The others are only read
 * when a user adds the server to a computer.
 */
const METADATA_READERS: Readonly<
  Record<string, (value: unknown, server: PreparationFields) => Change | undefined>
> = {
  enable_nogui: (value) => ({ enableNogui: booleanIn(value) }),
  fabric_installer_version: (value) => ({ installerVersion: textIn(value) }),
  fabric_loader_version: (value) => ({ loaderVersion: textIn(value) }),
  jvm_args_json(value, { jvmArgs = [] }) {
    const given = argumentsIn(value);
    return given && { jvmArgs: [...given, ...jvmArgs.filter((argument) => !isSharedArgument(argument))] };
  },
  paper_build: (value) => ({ paperBuild: numberIn(value) }),
  selected_plugins_json: (value) => ({
    selectedPlugins: listIn(value) as readonly SelectedPlugin[] | undefined,
  }),
};

export function changeOfMetadata(
  metadata: MultihostPrepareMetadata,
  keys: ReadonlySet<string>,
  server: PreparationFields,
): ServerChange {
  const changes = [...keys].map((key) => METADATA_READERS[key]?.(metadata.get(key), server) ?? {});
  const given = Object.entries(Object.assign({}, ...changes)).filter(([field, value]) => {
    const present = server[field as keyof PreparationFields];
    return value !== undefined && JSON.stringify(value) !== JSON.stringify(present);
  });
  return Object.fromEntries(given);
}
