/*
 * Turns a template kind into a full wizard configuration, without asking the user anything. The
 * template's `choose` function picks the game version, and for crossplay also the Paper build, the
 * plugins and the tunnel type. That choice is laid over the initial configuration, and only then
 * is the Java version looked up, because it depends on the game version. Failures to find a
 * version are thrown as objects for the caller to show, while a failed Java lookup falls back to a
 * default.
 */
import { isGeyserCompatible, withGeyserPlugins } from '#shared/rules/geyser-compatibility';
import { choosingServerType, getInitialServerConfig } from '#shared/rules/wizard-config';
import type { Failure } from '#shared/texts/failures';
import type { ServerType } from '#shared/types/server-record';
import type { WizardConfig, WizardConfigChange } from '#shared/types/wizard-config';
import { host } from '../../../lib/host';
import { readSystemInfo, usePerformanceSettingsStore } from '../../../stores/usePerformanceSettingsStore';
import { getNamedServers } from '../creation/named-servers';
import { getTemplateRam } from '../creation/template-rules';
import { generateUniqueServerPath } from '../creation/unique-server-path';

/** In megabytes. */
const RAM = 4096;
/**
 * Used both as the version to check and as the result when that check gives no answer.
 */
const DEFAULT_JAVA = 21;

interface Template {
  readonly name: string;
  readonly serverType: ServerType;
  /** Chooses the server program and its version. */
  readonly choose: (config: WizardConfig) => Promise<WizardConfigChange>;
}

/** The newest release of the game, unless the user has chosen a version. */
async function chooseRelease({ selectedMinecraftVersion }: WizardConfig): Promise<WizardConfigChange> {
  // An empty change leaves the version that `templateConfig` has already put into the
  // configuration.
  if (selectedMinecraftVersion) return {};
  const versions = await host()
    .getMinecraftVersions()
    .catch(() => {
      // Replaces the original error by a failure code, from which a text can be made for the user.
      throw { failure: { code: 'serviceSilent', values: { service: 'Minecraft' } } satisfies Failure };
    });
  return { selectedMinecraftVersion: versions.latest.release };
}

/** The newest Paper version that Geyser supports, with Geyser. */
async function chooseCrossplay(config: WizardConfig): Promise<WizardConfigChange> {
  const [paper, geyser] = await Promise.all([host().getPaperVersions(), host().getGeyserCompatibility()]);
  if (!paper.success) throw paper;
  // A failed Geyser answer does not end the creation: `supported` is then undefined, and
  // `isGeyserCompatible` decides without it. A failed Paper answer does end it, since there would
  // be no version to choose from.
  const supported = geyser.success ? geyser.data.java.supported : undefined;
  // The newest version is the first. Those above the newest stable one are experimental.
  const finished = paper.versions
    .slice(Math.max(0, paper.versions.indexOf(paper.newestStable ?? '')))
    .filter((version) => !version.includes('-'));
  // With the versions `C`, `B-rc1`, `B`, `A` and `B` as the newest stable one, the slice starts at
  // index 2 and leaves `B` and `A`, so `B` is tried first. If the newest stable version is not
  // listed, `indexOf` gives -1, and `Math.max` turns that into 0, which keeps the whole list to be
  // filtered.
  const version = finished.find((candidate) => isGeyserCompatible('paper', candidate, supported));
  if (!version) throw { failure: { code: 'geyserFitsNoPaper', values: {} } satisfies Failure };
  const answer = await host().getPaperBuilds(version);
  if (!answer.success) throw answer;
  return {
    ...withGeyserPlugins(config),
    selectedMinecraftVersion: version,
    selectedPaperBuild: (answer.builds.find(({ promoted }) => promoted) ?? answer.builds[0])?.build,
    tunnelType: 'nethernet', // the tunnel for Bedrock players
  };
}

/** Servers that need no further choice from the user. */
const TEMPLATES = {
  vanilla: { name: 'Vanilla-Server', serverType: 'vanilla', choose: chooseRelease },
  crossplay: { name: 'Crossplay-Server', serverType: 'paper', choose: chooseCrossplay },
} as const satisfies Record<string, Template>;

export type TemplateKind = keyof typeof TEMPLATES;

/**
 * Does not reject when the check fails: a rejected call and an unsuccessful answer both lead to
 * `DEFAULT_JAVA`.
 */
async function javaMajorFor(versionId: string, serverType: ServerType): Promise<number> {
  const answer = await host()
    .checkJavaCompatibility({ versionId, javaMajorVersion: DEFAULT_JAVA, serverType })
    .catch(() => undefined);
  return answer?.success ? answer.value.lowestCompatibleVersion : DEFAULT_JAVA;
}

/** The complete configuration of a server created from a template. */
export async function templateConfig(
  kind: TemplateKind,
  baseServerDirectory: string,
  version: string | undefined,
): Promise<WizardConfig> {
  const { name, serverType, choose } = TEMPLATES[kind];
  const start: WizardConfig = {
    ...getInitialServerConfig(baseServerDirectory),
    ...choosingServerType(serverType),
    selectedMinecraftVersion: version,
  };
  const taken = getNamedServers().map((server) => server.name);
  // These three do not depend on each other and run together; if one rejects, so does the whole
  // configuration. The memory is computed from the store after this wait, not before it.
  const [choice, { fullPath, uniqueName }] = await Promise.all([
    choose(start),
    generateUniqueServerPath(baseServerDirectory, name, taken),
    readSystemInfo(), // other servers may have started since
  ]);
  // The choice comes last and therefore wins. A crossplay server gets the version found by
  // `chooseCrossplay` even if the caller passed another one.
  const config = { ...start, ...choice };
  const javaMajorVersion = await javaMajorFor(config.selectedMinecraftVersion ?? '', serverType);
  return {
    ...config,
    serverName: uniqueName,
    serverDirectory: fullPath,
    ram: getTemplateRam(RAM, usePerformanceSettingsStore.getState().systemInfo),
    javaPath: `jdk-${javaMajorVersion}`,
    javaMajorVersion,
  };
}
