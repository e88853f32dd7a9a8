import type { ServerErrorInfo } from '#shared/types/server-error-info';
import type { StoredServer } from '#shared/types/server-record';
import { buildServerContentProps } from './content-props';
import { redactPii } from './redact-pii';
import { classifyServerError } from './start-failures';

export { classifierFor, LOG_TAIL_LINES, type Patterns } from './classification';
export { buildServerContentProps, getRequiredModsModpackDetails } from './content-props';
export { findNeededJava } from './needed-java';
export { classifyPrepError } from './prep-failures';
export { redactPii } from './redact-pii';
export { ServerSetupErrors } from './setup-errors';
export { classifyServerError };

/** The report fields of a failure: its causes with the matching lines, or all lines if there is no known cause. */
export const buildErrorLineProps = (
  { categories, matchedLines }: ServerErrorInfo,
  logLines: readonly string[],
): Readonly<Record<string, unknown>> => ({
  error_categories: categories,
  error_matched_lines: matchedLines.length > 0 ? matchedLines : logLines.map(redactPii).join('\n'),
});

/** All report fields of a failed start. */
export async function buildServerErrorProps({
  server,
  logLines,
  rawError,
}: {
  readonly server: StoredServer;
  /** The last `LOG_TAIL_LINES` lines of the console. */
  readonly logLines: readonly string[];
  readonly rawError?: string;
}): Promise<Readonly<Record<string, unknown>>> {
  return {
    ...buildErrorLineProps(classifyServerError(logLines, rawError), logLines),
    ...(await buildServerContentProps(server)),
    ...(rawError && { raw_error: redactPii(rawError) }),
  };
}
