import type { Failure } from '#shared/texts/failures';
import { type Stage, withProgress } from '#shared/texts/stages';
import type { ConsolePhrase } from '#shared/types/contract/servers/live';
import type { ServerErrorDescription, ServerErrorInfo } from '#shared/types/server-error-info';
import type { Lookup } from './keys';
import { useTranslation } from './useTranslation';

const isFailure = (value: unknown): value is Failure =>
  typeof value === 'object' && value !== null && 'code' in value && 'values' in value;

/** The failure in any error that a host call threw or returned. */
export function failureIn(problem: unknown): Failure {
  const { failure, message, error } = Object(problem) as Record<string, unknown>;
  if (isFailure(failure)) return failure;
  return { code: 'unexpected', values: { detail: String(message ?? error ?? problem) } };
}

/**
 * Messages of the system and libraries for an unreachable address. A code before a colon belongs to a file
 * error.
 */
const UNREACHABLE =
  /\b(?:ECONN(?:REFUSED|RESET|ABORTED)|ENOTFOUND|EAI_AGAIN|ETIMEDOUT|E(?:NET|HOST)(?:UNREACH|DOWN)|UND_ERR_\w+)\b(?!:)|\bfetch failed\b|\bsocket hang up\b/;

/** The text of a failure. Details are messages of other programs, shown only where they help the user. */
export function translateFailure({ code, values }: Failure, t: Lookup<'failures'>): string {
  const { detail } = values as { readonly detail?: unknown };
  const isCutOff = typeof detail === 'string' && UNREACHABLE.test(detail);
  const shownValues = isCutOff ? { ...values, detail: t('failures:serviceUnreachable') } : values;
  return t(`failures:${code}`, { defaultValue: code, ...shownValues });
}

/** Texts for the codes and values that the host sends, in the user's language. */
export function useHostTexts() {
  const { t } = useTranslation(['causes', 'failures', 'stages']);
  const stageText = ({ code, values, progress }: Stage): string =>
    withProgress(t(`stages:${code}`, { defaultValue: code, ...values }), progress);
  const failureText = (failure: Failure): string => translateFailure(failure, t);
  return {
    stageText,
    failureText,
    /** The translated text where there is one, else the original text. */
    consoleText: ({ text, phrase }: { readonly text: string; readonly phrase?: ConsolePhrase }): string => {
      if (!phrase) return text;
      return 'failure' in phrase ? failureText(phrase.failure) : stageText(phrase);
    },
    /** The text of one likely cause of a failure. */
    causeText: (
      { category, title, description }: ServerErrorDescription,
      { kind }: Pick<ServerErrorInfo, 'kind'>,
    ) => ({
      title: t(`causes:${kind}.${category}.title`, { defaultValue: title }),
      description: t(`causes:${kind}.${category}.description`, { defaultValue: description }),
    }),
  };
}
