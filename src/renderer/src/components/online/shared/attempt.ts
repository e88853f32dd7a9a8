import type { PlainResult } from '#shared/types/result';
import { toastFailure } from '../../../lib/failure-text';

/** Asks the host for something that the user wants, and tells them why when it does not work. Answers whether it did. */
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
