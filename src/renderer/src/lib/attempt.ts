import type { PlainResult } from '#shared/types/result';
import { toastFailure } from './failure-text';

/** Sends a request to the host, and shows the reason if it fails. Resolves with true on success. */
export async function attempt(failureTitle: string, ask: () => Promise<PlainResult>): Promise<boolean> {
  try {
    const answer = await ask();
    if (!answer.success) throw answer;
    return true;
  } catch (problem) {
    toastFailure(failureTitle, problem);
    return false;
  }
}
