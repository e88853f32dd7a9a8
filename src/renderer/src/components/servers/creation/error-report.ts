import type { StartupConsoleMessage } from '../../../stores/install-state';

interface Shown {
  readonly title: string;
  readonly code: string;
  readonly description: string;
}

const MOST_LINES = 50;
const MOST_CHARACTERS = 2000;

/** What support needs to know of a failure, as Markdown: what the user reads, and the end of the console. */
export function errorReport(
  { title, code, description }: Shown,
  consoleMessages: readonly StartupConsoleMessage[],
  now = new Date(),
): string {
  const lines = [
    '### Error Report',
    `- **Title**: ${title}`,
    `- **Error Code**: \`${code}\``,
    `- **Description**: ${description}`,
    `- **Timestamp**: ${now.toISOString()}`,
  ];
  const lastLines = consoleMessages.slice(-MOST_LINES).map(({ text }) => text);
  const log = lastLines.join('\n').slice(-MOST_CHARACTERS);
  if (log) lines.push('', '### Recent Log Context', '```', log, '```');
  return lines.join('\n');
}
