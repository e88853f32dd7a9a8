import { escapeRegex } from '#shared/rules/escape-regex';
import type { ServerDashboardTab } from '../../../../lib/dashboard-tabs';
import type { logAdvice } from '../../../../locales/en/dashboard/log-advice';
import type { CrashReportRef } from './crash-reports';

export type InsightSeverity = 'error' | 'warning' | 'info';

type Advice = typeof logAdvice.logAdvice;
type InsightId = Exclude<keyof Advice, 'actions'>;
/** Rules whose solution links to a place that some dashboards do not have. */
type PlacedId = { [Id in InsightId]: Advice[Id] extends { otherwise: string } ? Id : never }[InsightId];

export type InsightAction = { readonly label: keyof Advice['actions'] } & (
  | { readonly type: 'update-paper' | 'open-settings' | 'open-mods' | 'open-folder' }
  | { readonly type: 'open-crash-report'; readonly payload: CrashReportRef }
);

/** A place that advice can link to: a tab of the dashboard, or the update dialog of a Paper server. */
export type AdvicePlace = ServerDashboardTab | 'paper-update';

/** The place that the solution links to. Without that place, the text `otherwise` is shown. */
type Need =
  | { readonly id: PlacedId; readonly needs: AdvicePlace }
  | { readonly id: Exclude<InsightId, PlacedId>; readonly needs?: undefined };

/** The texts of a rule have its id as their key. */
export type AnalysisRule = Need & {
  readonly severity: InsightSeverity;
  /** The rule matches a line that contains one of these, in any letter case. */
  readonly patterns: readonly (string | RegExp)[];
  readonly action?: InsightAction;
};

const OPEN_FILES: InsightAction = { type: 'open-folder', label: 'openFiles' };

/** The advice for a dashboard with these places. It never links to a missing place. */
export function adviceFor(rule: Need & Pick<AnalysisRule, 'action'>, places: readonly AdvicePlace[]) {
  if (!rule.needs || places.includes(rule.needs)) {
    return { solution: `logAdvice.${rule.id}.solution`, action: rule.action } as const;
  }
  return { solution: `logAdvice.${rule.id}.otherwise`, action: OPEN_FILES } as const;
}

const PAPER_SITE = 'papermc.io';
const AUTHENTICATION_SERVER = 'authserver.mojang.com';

/** Added when a server has crashed. Its action depends on the crash report named in the log. */
export const CRASH_RULE: AnalysisRule = {
  id: 'fatal-crash-report',
  severity: 'error',
  patterns: [
    '---- Minecraft Crash Report ----',
    'Description: Exception in server tick loop',
    'A fatal error has been detected by the Java Runtime Environment',
    'This crash report has been saved to:',
    'Crash report saved to:',
  ],
};

/** Replaces the rule about an occupied port when the address is the cause. */
export const ADDRESS_RULE: AnalysisRule = {
  id: 'wrong-server-ip',
  severity: 'error',
  patterns: [],
  action: { type: 'open-settings', label: 'openSettings' },
  needs: 'settings',
};

/** Known problems, recognised by their log messages. */
export const ANALYSIS_RULES: readonly AnalysisRule[] = [
  {
    id: 'paper-outdated-build',
    severity: 'warning',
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
    action: { type: 'update-paper', label: 'updatePaper' },
    needs: 'paper-update',
  },
  {
    id: 'port-already-in-use',
    severity: 'error',
    patterns: [
      'FAILED TO BIND TO PORT',
      'Address already in use',
      'java.net.BindException',
      'bind(..) failed',
      /perhaps a server is already running on that (?:input )?port\?/,
    ],
  },
  {
    id: 'java-version-mismatch',
    severity: 'error',
    patterns: [
      'has been compiled by a more recent version of the Java Runtime Environment',
      'UnsupportedClassVersionError',
      /\(java\), but only the wrong version is present/,
      'Unsupported class file major version',
      /appclassloader cannot be cast to .*urlclassloader/, // Forge up to 1.12
      'module java.base does not export', // Forge up to 1.16
      /class file version \d+\.\d+.*this version of the java runtime only recognizes/,
    ],
    action: { type: 'open-settings', label: 'jvmSettings' },
    needs: 'settings',
  },
  {
    id: 'out-of-memory',
    severity: 'error',
    patterns: [
      'java.lang.OutOfMemoryError',
      'OutOfMemoryError: Java heap space',
      'OutOfMemoryError: Metaspace',
      'There is insufficient memory for the Java Runtime Environment',
    ],
    action: { type: 'open-settings', label: 'memory' },
    needs: 'settings',
  },
  {
    id: 'eula-not-accepted',
    severity: 'error',
    patterns: ['You need to agree to the EULA in order to run the server', 'eula.txt has been generated'],
    // The file is in the server's folder.
    action: OPEN_FILES,
    needs: 'settings',
  },
  {
    id: 'duplicate-mods',
    severity: 'error',
    patterns: ['DuplicateModsFoundException', 'Found duplicate mod', 'Duplicate mod ID', 'Duplicate mod: '],
    action: { type: 'open-mods', label: 'manageMods' },
    needs: 'mods',
  },
  {
    id: 'missing-dependency',
    severity: 'error',
    patterns: [
      /requires mod .+ which is missing/,
      /mod .+ requires .+ which is missing/,
      /plugin .+ has unmet dependencies/,
      'UnknownDependencyException',
      'Could not find required mod',
      // Forge and NeoForge
      'MissingModsException',
      'Missing or unsupported mandatory dependencies',
      /mod id: .*actual version: '\[missing\]'/,
      /currently, .*not installed/,
      // Quilt
      /requires .*version .*of .+, which is missing/,
      // Fabric
      'net.fabricmc.loader.impl.FormattedException: Some of your mods are incompatible with the ',
    ],
    action: { type: 'open-mods', label: 'viewMods' },
    needs: 'mods',
  },
  {
    id: 'mixin-error',
    severity: 'error',
    patterns: [
      'org.spongepowered.asm.mixin.transformer.throwables.MixinTransformerError',
      'MixinApplyError',
      'Critical injection failure',
    ],
  },
  {
    id: 'chunk-or-entity-error',
    severity: 'warning',
    needs: 'backups',
    patterns: [
      /ticking (?:block|tile) entity/,
      'ChunkLoadException',
      'Failed to save level',
      'Encountered an exception while ticking a block',
    ],
  },
  {
    id: 'mojang-auth-offline',
    severity: 'warning',
    patterns: [
      'Authentication servers are down',
      'Could not connect to authentication service',
      new RegExp(`${escapeRegex(AUTHENTICATION_SERVER)}.*failed`),
    ],
  },
  ADDRESS_RULE,
  CRASH_RULE,
];
