import { type ExternalToast, toast } from 'sonner';
import { t } from '../locales/i18n';
import { failureIn, wordFailure } from '../locales/useHostTexts';

/** What went wrong in whatever the host threw or returned, in the user's language. Screens use `useHostTexts`. */
export function failureText(problem: unknown): string {
  return wordFailure(failureIn(problem), t);
}

/** Says that something did not work, and why. */
export function toastFailure(title: string, problem: unknown, options?: ExternalToast): void {
  toast.error(title, { ...options, description: failureText(problem) });
}
