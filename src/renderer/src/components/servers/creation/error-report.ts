interface Shown {
  readonly title: string;
  readonly code: string;
  readonly description: string;
}

interface Circumstances {
  /** The console lines, the newest last. */
  readonly log: readonly string[];
  /** Details of this computer, as Markdown. */
  readonly diagnostics?: string;
}

const MAX_LINES = 50;
const MAX_CHARACTERS = 2000;

/** A failure report for support, as Markdown: the texts that the user sees, and their context. */
export function errorReport(
  { title, code, description }: Shown,
  { log, diagnostics }: Circumstances,
  now = new Date(),
): string {
  const lines = [
    '### Error Report',
    `- **Title**: ${title}`,
    `- **Error Code**: \`${code}\``,
    `- **Description**: ${description}`,
    `- **Timestamp**: ${now.toISOString()}`,
  ];
  const end = log.slice(-MAX_LINES).join('\n').slice(-MAX_CHARACTERS);
  if (end) lines.push('', '### Recent Log Context', '```', end, '```');
  if (diagnostics) lines.push('', diagnostics);
  return lines.join('\n');
}
