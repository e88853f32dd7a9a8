import { toast } from 'sonner';
import type { PlainResult } from '#shared/types/result';
import { BUTTON_BELOW, toastFailure } from '../../../lib/failure-text';
import { t } from '../../../locales/i18n';
import { failureIn } from '../../../locales/useHostTexts';

const QUESTION_TOAST_ID = 'leave all the same';

interface Leaving {
  readonly failureTitle: string;
  /** With `keepsLastPlay`, the user leaves although unsent changes then exist only on this computer. */
  readonly leave: (keepsLastPlay: boolean) => Promise<PlainResult>;
  readonly onLeft: () => void;
}

/**
 * Ends the user's own membership. Unsent changes of this computer are uploaded first; if that fails, the user
 * is asked whether to leave anyway.
 */
export async function leaveGroup(leaving: Leaving, keepsLastPlay = false): Promise<boolean> {
  toast.dismiss(QUESTION_TOAST_ID); // from the previous attempt
  try {
    const answer = await leaving.leave(keepsLastPlay);
    if (!answer.success) throw answer;
  } catch (problem) {
    const isQuestion = failureIn(problem).code === 'lastPlayStaysHere';
    const leaveAnyway = {
      label: t('dashboard:multiHost.footer.leaveAnyway'),
      onClick: () => void leaveGroup(leaving, true),
    };
    toastFailure(leaving.failureTitle, problem, {
      ...(isQuestion && {
        id: QUESTION_TOAST_ID,
        action: leaveAnyway,
        duration: Number.POSITIVE_INFINITY,
        classNames: BUTTON_BELOW,
      }),
    });
    return false;
  }
  leaving.onLeft();
  return true;
}
