import { type ExternalToast, toast } from 'sonner';
import { t } from '../locales/i18n';
import { failureIn, translateFailure } from '../locales/useHostTexts';

/**
 * The text of any error that the host threw or returned, in the user's language. Components use
 * `useHostTexts`.
 */
export function failureText(problem: unknown): string {
  return translateFailure(failureIn(problem), t);
}

/** Places the button of a toast below a text of several lines. */
export const BUTTON_BELOW = { toast: 'flex-wrap', content: 'basis-4/5!', actionButton: 'ml-7' };

/** How long a failure is shown. Many reasons appear nowhere else, so the user needs time to read them. */
export const READING_MS = 10_000;
/** Longer texts are shown for longer than a toast's usual time. */
const SHORT_TEXT_LENGTH = 80;

/** Toast options for a text that may be long. */
export const longTextOptions = (description: string): ExternalToast => ({
  description,
  duration: description.length > SHORT_TEXT_LENGTH ? READING_MS : undefined,
});

interface FailureToast extends ExternalToast {
  /** A text before the reason. */
  readonly description?: string;
}

/** Shows a toast with the title and the reason of the failure. */
export function toastFailure(title: string, problem: unknown, options: FailureToast = {}): void {
  const description = [options.description, failureText(problem)].filter(Boolean).join(': ');
  toast.error(title, { ...longTextOptions(description), ...options, description });
}
