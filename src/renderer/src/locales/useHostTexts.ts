import { escapeRegex } from '#shared/rules/escape-regex';
import { FAILURES, type Failure } from '#shared/texts/failures';
import type { PhraseValues } from '#shared/texts/phrase';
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

/** The system's message for a file of another user. */
const FORBIDDEN = /\b(?:EACCES|EPERM): [^']*'([^']+)'/;

/**
 * The host's answers, split so that the odd parts are the names of values. Those with the longest beginning come
 * first, because the others may match any text before their first fixed word.
 */
const ANSWERS = Object.entries(FAILURES)
  .filter(([code]) => code !== 'unexpected')
  .map(([code, answer]) => ({ code, parts: answer.split(/\{\{(\w+)\}\}/) }))
  .sort((a, b) => String(b.parts[0]).length - String(a.parts[0]).length);

/** The failure that the host answers with exactly this text. */
function failureWithAnswer(text: string): Failure | undefined {
  for (const { code, parts } of ANSWERS) {
    if (!text.startsWith(String(parts[0]))) continue;
    const pattern = parts.map((part, index) => (index % 2 ? '(.+)' : escapeRegex(part))).join('');
    const match = new RegExp(`^${pattern}$`, 's').exec(text);
    if (!match) continue;
    const names = parts.filter((_part, index) => index % 2);
    return {
      code,
      values: Object.fromEntries(names.map((name, index) => [name, match[index + 1]])),
    } as Failure;
  }
  return undefined;
}

/** The reason in another failure: an answer of the host, or a message of another program. */
function translateDetail(detail: string, t: Lookup<'failures'>): string {
  if (UNREACHABLE.test(detail)) return t('failures:serviceUnreachable');
  const [, path] = FORBIDDEN.exec(detail) ?? [];
  if (path) return t('failures:fileForbidden', { path });
  const failure = failureWithAnswer(detail);
  return failure ? translateFailure(failure, t) : detail;
}

const translateValues = (values: PhraseValues, t: Lookup<'failures'>): PhraseValues =>
  typeof values.detail === 'string' ? { ...values, detail: translateDetail(values.detail, t) } : values;

export const translateFailure = ({ code, values }: Failure, t: Lookup<'failures'>): string =>
  t(`failures:${code}`, { defaultValue: code, ...translateValues(values, t) });

export const translateStage = ({ code, values, progress }: Stage, t: Lookup<'failures'>): string =>
  withProgress(t(`stages:${code}`, { defaultValue: code, ...translateValues(values, t) }), progress);

/** Texts for the codes and values that the host sends, in the user's language. */
export function useHostTexts() {
  const { t } = useTranslation(['causes', 'failures', 'stages']);
  const stageText = (stage: Stage): string => translateStage(stage, t);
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
