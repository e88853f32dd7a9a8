import type { ReactNode } from 'react';
import type { ToastT } from 'sonner';
import { extractText } from './extract-text';

/** The last logged text of each visible toast. */
export type LoggedToasts = ReadonlyMap<ToastT['id'], string>;

/** Only the site of a web address is logged, because the rest may contain a sign-in token. */
const textOf = (content: ToastT['title']): string =>
  extractText((typeof content === 'function' ? content() : content) as ReactNode).replace(
    /\b([a-z][\w+.-]*:\/\/)(?:[^\s/?#@]*@)?([^\s/?#]*)[/?#]\S*/gi,
    '$1$2/…',
  );

/** The log lines for new and changed toasts, and the texts to remember for the next call. */
export function newToastLines(
  toasts: readonly ToastT[],
  logged: LoggedToasts,
): { readonly lines: readonly string[]; readonly logged: LoggedToasts } {
  const lines: string[] = [];
  const now = new Map<ToastT['id'], string>();
  for (const toast of toasts) {
    const kind = toast.type?.toUpperCase() ?? 'INFO';
    const texts = [textOf(toast.title), textOf(toast.description)];
    const loggedText = [kind, ...texts].join('::');
    // Without this, progress toasts would log a line for every percent.
    const key = toast.type === 'loading' ? loggedText.replace(/\d+/g, '') : loggedText;
    now.set(toast.id, key);
    if (logged.get(toast.id) === key) continue;
    lines.push(`[Toast ${kind}] ${texts.filter(Boolean).join(' - ') || '[Empty Toast]'}`);
  }
  return { lines, logged: now };
}
