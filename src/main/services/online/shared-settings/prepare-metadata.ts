import { type MultihostPrepareMetadata, parseJson } from '#shared/rules/prepare-metadata';
import { loaderAmong } from '#shared/rules/server-kinds';
import type { SelectedPlugin, ServerChange, ServerRecord } from '#shared/types/server-record';
import { isSharedArgument } from './jvm-arguments';
import type { Said } from './rule';

/*
 * What a member's computer needs to prepare the folder of a shared server, beside what the server's own row says. The
 * backend keeps it as a list of texts, each a JSON object with `key` and `value`.
 */

type Described = Pick<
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

export function buildMultihostPrepareMetadataFromLocalServer(server: Described): MultihostPrepareMetadata {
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
    // An empty list tells that there are none any more.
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

/** What the backend is told of a server; nothing of one that is gone. */
export const encodePrepareMetadataFromLocalServer = (server: Described | undefined): readonly string[] =>
  server ? encodeMultihostPrepareMetadata(buildMultihostPrepareMetadataFromLocalServer(server)) : [];

/** A value as it is, or what its text says. */
function listIn(value: unknown): readonly unknown[] | undefined {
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

/** The arguments in a value that members share; undefined for one that makes no sense. */
function argumentsIn(value: unknown): readonly string[] | undefined {
  const given = listIn(value);
  return given?.every((argument) => typeof argument === 'string')
    ? given.filter(isSharedArgument)
    : undefined;
}

/** What each entry says to this computer, to be compared. */
export const saidBy = (metadata: MultihostPrepareMetadata): Said =>
  new Map(
    [...metadata].map(([key, value]) => {
      const shared = key === 'jvm_args_json' ? argumentsIn(value) : undefined;
      return [key, JSON.stringify(shared ? JSON.stringify(shared) : value) ?? ''];
    }),
  );

type Change = { -readonly [Field in keyof ServerChange]: ServerChange[Field] };

/** What members take over into their own records. A value that makes no sense changes nothing. */
const TAKEN: Readonly<Record<string, (value: unknown, server: Described) => Change | undefined>> = {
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
  server: Described,
): ServerChange {
  const changes = [...keys].map((key) => TAKEN[key]?.(metadata.get(key), server) ?? {});
  const given = Object.entries(Object.assign({}, ...changes)).filter(([field, value]) => {
    const present = server[field as keyof Described];
    return value !== undefined && JSON.stringify(value) !== JSON.stringify(present);
  });
  return Object.fromEntries(given);
}
