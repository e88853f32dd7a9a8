/*
 * Builds the Markdown report about a server creation that is attached to shared and uploaded logs.
 * The sections are made as lists of lines by separate functions and joined at the end, so an
 * optional line is left out by spreading an empty list. Configuration is available from the start,
 * while progress and failure depend on an install that may not exist yet. The pure report is kept
 * apart from the step that asks the host for details of the computer, which lets it be tested with
 * a fixed time.
 */
import { formatDiagnosticsMarkdown } from '#shared/rules/diagnostics-markdown';
import { FAILURES } from '#shared/texts/failures';
import { formatPhrase } from '#shared/texts/phrase';
import { formatStage } from '#shared/texts/stages';
import type { WizardConfig } from '#shared/types/wizard-config';
import { host } from '../../../lib/host';
import {
  defaultSteps,
  type InstallFailure,
  type InstallState,
  statusOfStep,
} from '../../../stores/install-state';
import { MIN_RAM } from '../../servers/wizard/performance/ram-rules';
import type { CreationInView } from './creation-in-view';

/**
 * A missing value would be printed as the word undefined, so callers supply a fallback or leave
 * out the whole line.
 */
const code = (value: unknown): string => `\`${value}\``;
const yesOrNo = (value: boolean): string => (value ? 'Yes' : 'No');
/**
 * The line is built before the condition is checked, so its text must cope with missing values
 * even when it is then dropped.
 */
const when = (condition: unknown, line: string): readonly string[] => (condition ? [line] : []);

/**
 * Before the creation starts there is no install: the id reads 'unassigned', and both the
 * completed and the failed line say No. A RAM value below MIN_RAM counts as not chosen and gets no
 * line.
 */
const headLines = (config: WizardConfig, install: InstallState | undefined, now: Date) => [
  '# Server Creation Wizard - Support & Installation Report',
  `- **Report Generated**: ${now.toISOString()}`,
  `- **Server ID**: ${code(install?.serverId ?? 'unassigned')}`,
  `- **Server Name**: ${config.serverName || 'Minecraft Server'}`,
  `- **Server Type / Flavor**: ${code(config.serverType)}`,
  `- **Server Version**: ${code(config.selectedMinecraftVersion || 'unknown')}`,
  ...when(config.loaderType, `- **Loader Type**: ${code(config.loaderType)}`),
  ...when(config.ram >= MIN_RAM, `- **RAM Allocation**: ${config.ram} MB`),
  ...when(
    config.javaPath,
    `- **Java Path**: ${code(config.javaPath)} (Major: ${config.javaMajorVersion ?? 'unknown'})`,
  ),
  ...when(config.serverDirectory, `- **Server Directory**: ${code(config.serverDirectory)}`),
  `- **Installation Completed**: ${yesOrNo(install?.phase === 'complete')}`,
  `- **Failed State**: ${yesOrNo(install?.phase === 'failed')}`,
];

function contentLines(config: WizardConfig): readonly string[] {
  const { modpackProjectId, modpackSlug, modpackVersionName, modpackVersionId } = config;
  // The readable name is preferred, and an empty name falls back to the id as well.
  const version = modpackVersionName || modpackVersionId;
  const pack = config.isModpack
    ? [
        `- **Modpack**: ${config.modpackName || 'Custom Modpack'} (ID: ${code(modpackProjectId || modpackSlug || 'N/A')})`,
        ...when(version, `- **Modpack Version**: ${version}`),
      ]
    : ['- **Modpack**: None'];
  // Mods from both sources share one list and one count, although their fields have different
  // names. Two from the first and one from the second give 'Selected Mods (3)'.
  const mods = [
    ...(config.additionalMods ?? []).map(({ name, id }) => `  - ${name} (${code(id)})`),
    ...(config.curseForgeAdditionalMods ?? []).map(
      ({ modName, projectId }) => `  - ${modName} (${code(projectId)})`,
    ),
  ];
  const plugins = (config.selectedPlugins ?? []).map(
    ({ name, projectId }) => `  - ${name || 'Plugin'} (ID: ${code(projectId || 'N/A')})`,
  );
  return [
    '## Configuration & Add-ons',
    ...pack,
    ...(mods.length > 0 ? [`- **Selected Mods (${mods.length})**:`, ...mods] : ['- **Selected Mods**: None']),
    ...(plugins.length > 0
      ? [`- **Selected Plugins (${plugins.length})**:`, ...plugins]
      : ['- **Selected Plugins**: None']),
  ];
}

/**
 * Steps are numbered from 1 for the reader, but the current step index is printed as stored,
 * counted from 0. Index 0 therefore belongs to the line 'Step 1'.
 */
function stepLines({ config, install }: CreationInView): readonly string[] {
  const steps = (install?.startupSteps ?? defaultSteps(config)).map((step, index) => {
    const status = install ? statusOfStep(install, index) : 'waiting';
    const end = status === 'error' ? ' - Server setup failed' : '';
    return `- Step ${index + 1}: **[${status.toUpperCase()}]** ${formatStage(step)}${end}`;
  });
  return ['## Wizard Steps Progress', `- **Current Step Index**: ${install?.currentStep ?? 0}`, ...steps];
}

/**
 * A structured failure is worded from the shared texts and has priority over the plain message.
 * The empty first line separates this section from the steps.
 */
function failureLines({ message, failure, errorInfo }: InstallFailure): readonly string[] {
  // Without a diagnosis both lists are empty, so their headings disappear too.
  const { matchedLines = [], descriptions = [] } = errorInfo ?? {};
  return [
    '',
    '## Error Details & Diagnosis',
    `- **Error**: ${failure ? formatPhrase(FAILURES, failure) : message}`,
    ...(errorInfo
      ? [
          `- **Primary Category**: ${code(errorInfo.primaryCategory)}`,
          `- **Diagnosis Title**: ${errorInfo.title}`,
          `- **Diagnosis Description**: ${errorInfo.description}`,
        ]
      : []),
    ...when(matchedLines.length, '- **Matched Log Lines**:'),
    ...matchedLines.map((line) => `  > ${line}`),
    ...(descriptions.length > 1
      ? [
          '- **All Matched Diagnoses**:',
          ...descriptions.map(
            ({ title, category, description }) => `  - **${title}** (${code(category)}): ${description}`,
          ),
        ]
      : []),
  ];
}

/** The configuration, progress and failure of a creation, in English for support. */
export const installReport = ({ config, install }: CreationInView, now = new Date()): string =>
  [
    ...headLines(config, install, now),
    '',
    ...contentLines(config),
    '',
    ...stepLines({ config, install }),
    ...(install?.failure ? failureLines(install.failure) : []),
  ].join('\n');

/** The same report with details of this computer. Never rejects. */
export async function buildWizardInstallReport(creation: CreationInView): Promise<string> {
  const report = installReport(creation);
  // When the details cannot be collected, the reason takes their place in the text, so the
  // configuration and progress still reach support.
  const diagnostics = await host()
    .getSystemDiagnostics()
    .then(
      (details) => formatDiagnosticsMarkdown(details),
      (error: unknown) =>
        `Failed to collect system diagnostics: ${error instanceof Error ? error.message : error}`,
    );
  return `${report}\n\n${diagnostics}`;
}
