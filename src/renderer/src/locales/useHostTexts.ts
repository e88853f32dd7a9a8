import type { Failure } from '#shared/texts/failures';
import { type Stage, withProgress } from '#shared/texts/stages';
import type { ConsolePhrase } from '#shared/types/contract/servers/live';
import type { ServerErrorDescription, ServerErrorInfo } from '#shared/types/server-error-info';
import type { Lookup } from './keys';
import { useTranslation } from './useTranslation';

const isFailure = (value: unknown): value is Failure =>
  typeof value === 'object' && value !== null && 'code' in value && 'values' in value;

/** The failure in whatever a call of the host threw or returned. */
export function failureIn(problem: unknown): Failure {
  const { failure, message, error } = Object(problem) as Record<string, unknown>;
  if (isFailure(failure)) return failure;
  return { code: 'unexpected', values: { detail: String(message ?? error ?? problem) } };
}

/** How the system and the libraries say that nobody could be reached. Before a colon, a code is that of a drive. */
const UNREACHABLE =
  /\b(?:ECONN(?:REFUSED|RESET|ABORTED)|ENOTFOUND|EAI_AGAIN|ETIMEDOUT|E(?:NET|HOST)(?:UNREACH|DOWN)|UND_ERR_\w+)\b(?!:)|\bfetch failed\b|\bsocket hang up\b/;

/** Puts a failure into words. A detail is what another program said: a player reads it only where it may help them. */
export function wordFailure({ code, values }: Failure, t: Lookup<'failures'>): string {
  const { detail } = values as { readonly detail?: unknown };
  const isCutOff = typeof detail === 'string' && UNREACHABLE.test(detail);
  const told = isCutOff ? { ...values, detail: t('failures:serviceUnreachable') } : values;
  return t(`failures:${code}`, { defaultValue: code, ...told });
}

/** Puts what the host tells as codes with values into the user's language. */
export function useHostTexts() {
  const { t } = useTranslation(['causes', 'failures', 'stages']);
  const stageText = ({ code, values, progress }: Stage): string =>
    withProgress(t(`stages:${code}`, { defaultValue: code, ...values }), progress);
  const failureText = (failure: Failure): string => wordFailure(failure, t);
  return {
    stageText,
    failureText,
    /** What came with a phrase in the user's language, and everything else as it is. */
    said: ({ text, phrase }: { readonly text: string; readonly phrase?: ConsolePhrase }): string => {
      if (!phrase) return text;
      return 'failure' in phrase ? failureText(phrase.failure) : stageText(phrase);
    },
    /** One of the causes that were found for a failure. */
    causeText: (
      { category, title, description }: ServerErrorDescription,
      { kind }: Pick<ServerErrorInfo, 'kind'>,
    ) => ({
      title: t(`causes:${kind}.${category}.title`, { defaultValue: title }),
      description: t(`causes:${kind}.${category}.description`, { defaultValue: description }),
    }),
  };
}
