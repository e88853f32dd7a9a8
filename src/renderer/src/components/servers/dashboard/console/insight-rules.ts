import type { ServerDashboardTab } from '../../../../lib/dashboard-tabs';
import type { CrashReportRef } from './crash-reports';

export type InsightSeverity = 'error' | 'warning' | 'info';

export type InsightAction =
  | { readonly type: 'update-paper' | 'open-settings' | 'open-mods' | 'open-folder'; readonly label: string }
  | { readonly type: 'open-crash-report'; readonly label: string; readonly payload: CrashReportRef };

/** Where advice can lead: a tab of the dashboard, or the update of a server that the application knows as Paper. */
export type AdvicePlace = ServerDashboardTab | 'paper-update';

export interface AnalysisRule {
  readonly id: string;
  readonly severity: InsightSeverity;
  readonly title: string;
  readonly description: string;
  readonly solution: string;
  /** One of them in a line is enough, in any letter case. */
  readonly patterns: readonly (string | RegExp)[];
  readonly action?: InsightAction;
  /** The place that the solution and the action lead to, and what to do in the server's files where it does not exist. */
  readonly needs?: { readonly place: AdvicePlace; readonly otherwise: string };
}

const OPEN_FILES: InsightAction = { type: 'open-folder', label: 'Open Server Files' };

/** What to do about a trouble in a dashboard with these places. It never sends anybody to a place that is not there. */
export function adviceFor(
  { solution, action, needs }: Pick<AnalysisRule, 'solution' | 'action' | 'needs'>,
  places: readonly AdvicePlace[],
): { readonly solution: string; readonly action?: InsightAction } {
  if (!needs || places.includes(needs.place)) return { solution, action };
  return { solution: needs.otherwise, action: OPEN_FILES };
}

const PAPER_SITE = 'papermc.io';
const AUTHENTICATION_SERVER = 'authserver.mojang.com';

/** What else a log tells when a server has crashed. Its action depends on the report that the log names. */
export const CRASH_RULE: AnalysisRule = {
  id: 'fatal-crash-report',
  severity: 'error',
  title: 'Server Crash Report',
  description:
    'The Minecraft server stopped abruptly due to an unhandled fatal exception in the server tick loop or JVM runtime.',
  solution:
    'Check the stack trace and suspected class/mod in the crash report. If mod-related, disable or update the offending mod.',
  patterns: [
    '---- Minecraft Crash Report ----',
    'Description: Exception in server tick loop',
    'A fatal error has been detected by the Java Runtime Environment',
    'This crash report has been saved to:',
    'Crash report saved to:',
  ],
};

/** The known troubles of servers, by what they write into their logs. */
export const ANALYSIS_RULES: readonly AnalysisRule[] = [
  {
    id: 'paper-outdated-build',
    severity: 'warning',
    title: 'Paper Update Available',
    description:
      'Your Paper server is running an older build or Minecraft release. Updating ensures bug fixes, security patches, and performance improvements.',
    solution:
      'Click the button above to update Paper to the latest build, or update your Minecraft version in Server Settings > Server Version.',
    patterns: [
      /you are \d+ version\(s\) behind/,
      /you are (?:running )?an outdated version of (?:minecraft|paper)/,
      '*** You are running an outdated version',
      '*** A new version of Paper is available',
      'Please update Paper to the latest build',
      `Please update to the latest stable version on https://${PAPER_SITE}`,
      `Please update to the latest stable version on http://${PAPER_SITE}`,
      /which is \d+ (?:release|build)s?.*behind/,
      /\b\d+ builds? behind\b/,
      `${PAPER_SITE}/downloads/paper`,
    ],
    action: { type: 'update-paper', label: 'Update Paper Build' },
    needs: {
      place: 'paper-update',
      otherwise: `Stop the server, download the latest build for your Minecraft version from ${PAPER_SITE}, and put it into the server files as server.jar.`,
    },
  },
  {
    id: 'port-already-in-use',
    severity: 'error',
    title: 'Server Port Already in Use',
    description:
      'Another application or an existing Minecraft server instance is currently bound to the server port.',
    solution: 'Stop the other server or change the server-port in Server Settings > Server Properties.',
    patterns: [
      'FAILED TO BIND TO PORT',
      'Address already in use',
      /perhaps a server is already running on that (?:input )?port\?/,
    ],
    action: { type: 'open-settings', label: 'Open Server Settings' },
    needs: {
      place: 'settings',
      otherwise: 'Stop the other server, or change server-port in server.properties among the server files.',
    },
  },
  {
    id: 'java-version-mismatch',
    severity: 'error',
    title: 'Incompatible Java Runtime Version',
    description:
      'The server jar or an installed mod/plugin requires a newer Java version than the currently selected Java runtime.',
    solution:
      'Change the Java installation in Server Settings > Startup & JVM to match the required version.',
    patterns: [
      'has been compiled by a more recent version of the Java Runtime Environment',
      'UnsupportedClassVersionError',
      /class file version \d+\.\d+.*this version of the java runtime only recognizes/,
    ],
    action: { type: 'open-settings', label: 'Open JVM Settings' },
    needs: {
      place: 'settings',
      otherwise:
        'Find out which mod or plugin the log names, and replace it in the server files by a build for your Minecraft version.',
    },
  },
  {
    id: 'out-of-memory',
    severity: 'error',
    title: 'Out of Memory (OOM)',
    description: 'The Minecraft server ran out of allocated heap memory and crashed or became unresponsive.',
    solution: 'Allocate more RAM to the server in Server Settings > RAM Allocation.',
    patterns: [
      'java.lang.OutOfMemoryError',
      'OutOfMemoryError: Java heap space',
      'OutOfMemoryError: Metaspace',
      'There is insufficient memory for the Java Runtime Environment',
    ],
    action: { type: 'open-settings', label: 'Adjust RAM Allocation' },
    needs: {
      place: 'settings',
      otherwise:
        'Lower view-distance in server.properties among the server files, or run fewer mods and plugins.',
    },
  },
  {
    id: 'eula-not-accepted',
    severity: 'error',
    title: 'Minecraft EULA Not Accepted',
    description:
      'The server stopped because the Mojang End User License Agreement (EULA) has not been agreed to.',
    solution: 'Accept the EULA in Server Settings or edit eula.txt to eula=true.',
    patterns: ['You need to agree to the EULA in order to run the server', 'eula.txt has been generated'],
    // The file lies there.
    action: OPEN_FILES,
    needs: {
      place: 'settings',
      otherwise:
        'Read the agreement that eula.txt in the server files names. If you agree, write eula=true there.',
    },
  },
  {
    id: 'duplicate-mods',
    severity: 'error',
    title: 'Duplicate Mods Detected',
    description:
      'Multiple versions of the same mod were found in the mods directory, causing an initialization conflict.',
    solution: 'Open the Mods tab and remove the duplicate or older mod versions.',
    patterns: ['DuplicateModsFoundException', 'Found duplicate mod', 'Duplicate mod ID', 'Duplicate mod: '],
    action: { type: 'open-mods', label: 'Manage Mods' },
    needs: {
      place: 'mods',
      otherwise: 'Delete the duplicate or older versions from the mods folder among the server files.',
    },
  },
  {
    id: 'missing-dependency',
    severity: 'error',
    title: 'Missing Mod or Plugin Dependency',
    description: 'One or more mods or plugins cannot load because a required dependency library is missing.',
    solution:
      'Install the missing mod or library dependency listed in the error from the Mods/Plugins catalog.',
    patterns: [
      /requires mod .+ which is missing/,
      /mod .+ requires .+ which is missing/,
      /plugin .+ has unmet dependencies/,
      'UnknownDependencyException',
      'Could not find required mod',
      'net.fabricmc.loader.impl.FormattedException: Some of your mods are incompatible with the ',
    ],
    action: { type: 'open-mods', label: 'View Mods' },
    needs: {
      place: 'mods',
      otherwise:
        'Download what the error names, and put it into the mods or plugins folder among the server files.',
    },
  },
  {
    id: 'mixin-error',
    severity: 'error',
    title: 'Mod Mixin Injection Failure',
    description:
      'A mod failed to inject its mixins into Minecraft game classes. This typically indicates a mod designed for a different Minecraft version.',
    solution:
      'Verify that all installed mods match the exact Minecraft version and loader running on the server.',
    patterns: [
      'org.spongepowered.asm.mixin.transformer.throwables.MixinTransformerError',
      'MixinApplyError',
      'Critical injection failure',
    ],
  },
  {
    id: 'chunk-or-entity-error',
    severity: 'warning',
    title: 'Chunk or Block Entity Issue',
    description: 'Minecraft reported a problem loading or ticking a block entity or world chunk.',
    solution:
      'If the server crashes repeatedly in the same area, restore a recent backup from the Backups tab.',
    needs: {
      place: 'backups',
      otherwise:
        'If the server crashes repeatedly in the same area, replace the world in the server files by an earlier copy.',
    },
    patterns: [
      'TickingBlockEntity',
      'ChunkLoadException',
      'Failed to save level',
      'Encountered an exception while ticking a block',
    ],
  },
  {
    id: 'mojang-auth-offline',
    severity: 'warning',
    title: 'Mojang Authentication Servers Unreachable',
    description:
      'The server could not contact Mojang servers to verify player accounts. Players may be unable to join.',
    solution: 'Verify internet access or wait for Mojang authentication services to recover.',
    patterns: [
      'Authentication servers are down',
      'Could not connect to authentication service',
      new RegExp(`${AUTHENTICATION_SERVER.replaceAll('.', '\\.')}.*failed`),
    ],
  },
  CRASH_RULE,
];
