import { useState } from 'react';
import { toastFailure } from '../lib/failure-text';
import { t } from '../locales/i18n';

type Work<Answer> = () => Answer | Promise<Answer>;

/**
 * Runs the work and marks the screen as busy until the work ends. When the work fails, the user sees the
 * reason below the title, and the result is undefined.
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

/**
 * The busy state of a screen. `during` runs the work and always ends the busy state, also after a failure.
 */
export function useBusy() {
  const [isBusy, setIsBusy] = useState(false);
  return {
    isBusy,
    during: <Answer>(work: Work<Answer>, title?: string) => whileBusy(setIsBusy, work, title),
  };
}
