import type { ReactNode } from 'react';
import type { ToastT } from 'sonner';
import { extractText } from './extract-text';

/** What was last written to the log of each toast on the screen. */
export type LoggedToasts = ReadonlyMap<ToastT['id'], string>;

const textOf = (content: ToastT['title']): string =>
  extractText((typeof content === 'function' ? content() : content) as ReactNode);

/** A line for each toast that is new or says something new, and what to remember for the next time. */
export function newToastLines(
  toasts: readonly ToastT[],
  logged: LoggedToasts,
): { readonly lines: readonly string[]; readonly logged: LoggedToasts } {
  const lines: string[] = [];
  const now = new Map<ToastT['id'], string>();
  for (const toast of toasts) {
    const kind = toast.type?.toUpperCase() ?? 'INFO';
    const texts = [textOf(toast.title), textOf(toast.description)];
    const said = [kind, ...texts].join('::');
    // Of work under way, every percent would be a line.
    const key = toast.type === 'loading' ? said.replace(/\d+/g, '') : said;
    now.set(toast.id, key);
    if (logged.get(toast.id) === key) continue;
    lines.push(`[Toast ${kind}] ${texts.filter(Boolean).join(' - ') || '[Empty Toast]'}`);
  }
  return { lines, logged: now };
}
