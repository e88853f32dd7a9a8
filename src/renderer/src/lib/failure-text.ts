import { type ExternalToast, toast } from 'sonner';
import { t } from '../locales/i18n';
import { failureIn, wordFailure } from '../locales/useHostTexts';

/** What went wrong in whatever the host threw or returned, in the user's language. Screens use `useHostTexts`. */
export function failureText(problem: unknown): string {
  return wordFailure(failureIn(problem), t);
}

/** For a question of several lines. */
export const BUTTON_BELOW = { toast: 'flex-wrap', content: 'basis-4/5!', actionButton: 'ml-7' };

/** Why something did not work may stand nowhere else, and takes its time to read. */
export const READING_MS = 10_000;
/** So many characters are read in the time that a notice has otherwise. */
const GLANCE = 80;

/** How a notice tells a text that may be long. */
export const readable = (description: string): ExternalToast => ({
  description,
  duration: description.length > GLANCE ? READING_MS : undefined,
});

interface FailureToast extends ExternalToast {
  /** Stands before the reason. */
  readonly description?: string;
}

/** Says that something did not work, and why. */
export function toastFailure(title: string, problem: unknown, options: FailureToast = {}): void {
  const description = [options.description, failureText(problem)].filter(Boolean).join(': ');
  toast.error(title, { ...readable(description), ...options, description });
}
