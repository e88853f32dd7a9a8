import { useState } from 'react';
import { toastFailure } from '../lib/failure-text';
import { t } from '../locales/i18n';

type Work<Answer> = () => Answer | Promise<Answer>;

/**
 * Does the work, and marks it as going on until it has ended, whichever way. When it fails, the player reads why, below the
 * title, and nothing is returned.
 */
export async function whileBusy<Answer>(
  mark: (isBusy: boolean) => void,
  work: Work<Answer>,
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

/** For whatever a screen waits for: `during` runs it, and no failure leaves the screen waiting. */
export function useBusy() {
  const [isBusy, setIsBusy] = useState(false);
  return {
    isBusy,
    during: <Answer>(work: Work<Answer>, title?: string) => whileBusy(setIsBusy, work, title),
  };
}
