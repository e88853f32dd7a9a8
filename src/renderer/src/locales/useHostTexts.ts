import type { Failure } from '#shared/texts/failures';
import type { Stage } from '#shared/texts/stages';
import { useTranslation } from './useTranslation';

const isFailure = (value: unknown): value is Failure =>
  typeof value === 'object' && value !== null && 'code' in value && 'values' in value;

/** The failure in whatever a call of the host threw or returned. */
export function failureIn(problem: unknown): Failure {
  const { failure, message, error } = Object(problem) as Record<string, unknown>;
  if (isFailure(failure)) return failure;
  return { code: 'unexpected', values: { detail: String(message ?? error ?? problem) } };
}

/** Puts what the host tells as codes with values into the user's language. */
export function useHostTexts() {
  const { t } = useTranslation(['failures', 'stages']);
  return {
    failureText: ({ code, values }: Failure): string =>
      t(`failures:${code}`, { defaultValue: code, ...values }),
    stageText: ({ code, values }: Stage): string => t(`stages:${code}`, { defaultValue: code, ...values }),
  };
}
