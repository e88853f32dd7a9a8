import { escapeRegex } from '#shared/rules/escape-regex';
import type { VersionChoice } from '#shared/rules/loader-versions';
import { SERVER_KINDS } from '#shared/rules/server-kinds';
import type { VersionChoices } from '#shared/types/contract/servers/versions';
import type { ServerType } from '#shared/types/server-record';
import type { ProgramVersions } from '#shared/types/wizard-config';
import { host } from '../../../../lib/host';
import type { TextKey } from '../../../../locales/keys';

/** A build of Paper, a loader or an installer. */
export interface ProgramVersion {
  readonly value: string | number;
  /** Without the game version. */
  readonly label: string;
  readonly stable: boolean;
}

export interface ProgramSource {
  /** The field of the configuration that stores the choice. */
  readonly field: keyof ProgramVersions;
  readonly label: TextKey<'setup'>;
  /** The text for a single version; only its number if omitted. */
  readonly numberLabel?: 'setup.version.paperBuildNumber';
  /** Each version supports one game version. Otherwise all support every game version. */
  readonly perGame?: boolean;
  /** The newest first. */
  readonly load: (game: string) => Promise<readonly ProgramVersion[]>;
}

interface VersionSource {
  /** The game versions, the newest first. */
  readonly games: () => Promise<readonly VersionChoice[]>;
  /** In the order in which they are chosen. */
  readonly programs: readonly ProgramSource[];
  /** Set if Geyser supports this server type: the text with the type's name. */
  readonly geyser?: TextKey<'setup'>;
  /** The texts for unstable versions in the list. */
  readonly unfinished: { readonly badge: TextKey<'setup'>; readonly show: TextKey<'setup'> };
}

/** The answer to a request. Throws the host's refusal. */
async function successOf<Answer extends { readonly success: boolean }>(
  asked: Promise<Answer>,
): Promise<Extract<Answer, { readonly success: true }>> {
  const answer = await asked;
  if (!answer.success) throw answer;
  return answer as Extract<Answer, { readonly success: true }>;
}

const gamesFrom = (ask: () => Promise<VersionChoices>) => async () => (await successOf(ask())).data;

const programsFrom = (ask: () => Promise<VersionChoices>) => async () =>
  (await successOf(ask())).data.map(({ version, stable }) => ({ value: version, label: version, stable }));

const SNAPSHOTS = { badge: 'setup.version.snapshot', show: 'setup.version.showSnapshots' } as const;
const UNSTABLE = { badge: 'setup.version.unstable', show: 'setup.version.unstable' } as const;

/** "47.4.10" from "1.20.1-47.4.10". The oldest ones contain the game version a second time at their end. */
const withoutGame = (version: string, game: string) =>
  version.replace(`${game}-`, '').replace(new RegExp(`-${escapeRegex(game)}$`), '');

/** Forge and NeoForge provide one list with the loaders for all game versions. */
const loadersOf = (type: 'forge' | 'neoforge', ask: () => Promise<VersionChoices>) => async (game: string) =>
  (await successOf(ask())).data
    .filter(({ version }) => SERVER_KINDS[type].gameVersionOf?.(version) === game)
    .map(({ version, stable }) => ({ value: version, label: withoutGame(version, game), stable }));

/** The sources of the versions for each kind of server. Bedrock has only the latest version. */
export const VERSION_SOURCES: {
  readonly [Type in ServerType]: Type extends 'bedrock' ? undefined : VersionSource;
} = {
  vanilla: {
    games: async () =>
      (await host().getMinecraftVersions()).versions.map(({ id, type }) => ({
        version: id,
        stable: type === 'release',
      })),
    programs: [],
    unfinished: SNAPSHOTS,
  },
  paper: {
    games: async () => {
      const { versions, newestStable } = await successOf(host().getPaperVersions());
      // Newer versions than the newest stable one are experimental.
      const usual = newestStable === undefined ? 0 : versions.indexOf(newestStable);
      return versions.map((version, index) => ({
        version,
        stable: !version.includes('-') && index >= usual,
      }));
    },
    programs: [
      {
        field: 'selectedPaperBuild',
        label: 'setup.version.paperBuildVersion',
        numberLabel: 'setup.version.paperBuildNumber',
        perGame: true,
        load: async (game) =>
          (await successOf(host().getPaperBuilds(game))).builds.map(({ build, promoted }) => ({
            value: build,
            label: String(build),
            stable: promoted,
          })),
      },
    ],
    geyser: 'setup.version.paperServer',
    unfinished: UNSTABLE,
  },
  fabric: {
    games: gamesFrom(() => host().getFabricGameVersions()),
    programs: [
      {
        field: 'selectedFabricLoaderVersion',
        label: 'setup.version.fabricLoaderVersion',
        load: programsFrom(() => host().getFabricLoaderVersions()),
      },
      {
        field: 'selectedFabricInstallerVersion',
        label: 'setup.version.fabricInstallerVersion',
        load: programsFrom(() => host().getFabricInstallerVersions()),
      },
    ],
    geyser: 'setup.version.fabricServer',
    unfinished: UNSTABLE,
  },
  quilt: {
    games: gamesFrom(() => host().getQuiltGameVersions()),
    programs: [
      {
        field: 'selectedQuiltLoaderVersion',
        label: 'setup.version.quiltLoaderVersion',
        load: programsFrom(() => host().getQuiltLoaderVersions()),
      },
      {
        field: 'selectedQuiltInstallerVersion',
        label: 'setup.version.quiltInstallerVersion',
        load: programsFrom(() => host().getQuiltInstallerVersions()),
      },
    ],
    unfinished: UNSTABLE,
  },
  forge: {
    games: gamesFrom(() => host().getForgeGameVersions()),
    programs: [
      {
        field: 'selectedForgeLoaderVersion',
        label: 'setup.version.forgeLoaderVersion',
        perGame: true,
        load: loadersOf('forge', () => host().getForgeLoaderVersions()),
      },
    ],
    unfinished: UNSTABLE,
  },
  neoforge: {
    games: gamesFrom(() => host().getNeoForgeGameVersions()),
    programs: [
      {
        field: 'selectedNeoForgeLoaderVersion',
        label: 'setup.version.neoforgeLoaderVersion',
        perGame: true,
        load: loadersOf('neoforge', () => host().getNeoForgeLoaderVersions()),
      },
    ],
    geyser: 'setup.version.neoforgeServer',
    unfinished: UNSTABLE,
  },
  bedrock: undefined,
};
