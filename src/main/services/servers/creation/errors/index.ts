import type { ServerErrorInfo } from '#shared/types/server-error-info';
import type { StoredServer } from '#shared/types/server-record';
import { buildServerContentProps } from './content-props';
import { redactPii } from './redact-pii';
import { classifyServerError } from './start-failures';

export { classifierFor, LOG_TAIL_LINES, type Patterns } from './classification';
export { buildServerContentProps, getRequiredModsModpackDetails } from './content-props';
export { classifyPrepError } from './prep-failures';
export { redactPii } from './redact-pii';
export { ServerSetupErrors } from './setup-errors';
export { classifyServerError };

/** What a failure is filed with: its causes and the lines that show them, or all lines when none does. */
export const buildErrorLineProps = (
  { categories, matchedLines }: ServerErrorInfo,
  logLines: readonly string[],
): Readonly<Record<string, unknown>> => ({
  error_categories: categories,
  error_matched_lines: matchedLines.length > 0 ? matchedLines : logLines.map(redactPii).join('\n'),
});

/** Everything that a report tells of a failed start. */
export async function buildServerErrorProps({
  server,
  logLines,
  rawError,
}: {
  readonly server: StoredServer;
  /** The last `LOG_TAIL_LINES` of its console. */
  readonly logLines: readonly string[];
  readonly rawError?: string;
}): Promise<Readonly<Record<string, unknown>>> {
  return {
    ...buildErrorLineProps(classifyServerError(logLines, rawError), logLines),
    ...(await buildServerContentProps(server)),
    ...(rawError && { raw_error: redactPii(rawError) }),
  };
}
