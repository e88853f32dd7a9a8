import { useState } from 'react';
import { toastFailure } from '../lib/failure-text';
import { t } from '../locales/i18n';

interface Options<Kind> {
  /** What the player reads above the reason when the work fails. */
  readonly title?: string;
  /** Which of several works it is. */
  readonly kind?: Kind;
}

/**
 * Does the work and marks it as going on until it has ended, whichever way. A failure is told to the player, and returns
 * nothing.
 */
export async function whileMarked<Answer>(
  mark: (isGoingOn: boolean) => void,
  work: () => Answer | Promise<Answer>,
  title = t('common.error'),
): Promise<Answer | undefined> {
  mark(true);
  try {
    return await work();
  } catch (problem) {
    toastFailure(title, problem);
    return undefined;
  } finally {
    mark(false);
  }
}

/** For whatever a screen waits for. `during` runs it; no failure leaves the screen waiting. */
export function useBusy<Kind extends string = never>() {
  const [busy, setBusy] = useState<{ readonly kind?: Kind }>();
  return {
    isBusy: busy !== undefined,
    /** The kind of what is being done. */
    busyWith: busy?.kind,
    during: <Answer>(
      work: () => Answer | Promise<Answer>,
      { title, kind }: Options<Kind> = {},
    ): Promise<Answer | undefined> =>
      whileMarked((isGoingOn) => setBusy(isGoingOn ? { kind } : undefined), work, title),
  };
}
