/*
 * Writes text to the clipboard through the host and reports success as temporary state, or failure
 * as a toast.
 */
import { useEffect, useState } from 'react';
import { toast } from 'sonner';
import { host } from '../../lib/host';
import { t } from '../../locales/i18n';

const CONFIRMED_MS = 1600;

/** Copies texts to the clipboard, and returns the copied one for a moment. */
export function useCopy(): { readonly copied: string | undefined; readonly copy: (text: string) => void } {
  // The object makes copying the same text again a new state, so the effect restarts the timer; an
  // equal string would not.
  const [copied, setCopied] = useState<{ readonly text: string }>();
  useEffect(() => {
    if (!copied) return;
    const end = setTimeout(() => setCopied(undefined), CONFIRMED_MS);
    return () => clearTimeout(end);
  }, [copied]);
  const write = async (text: string) => {
    const answer = await host().clipboard.writeText(text);
    if (answer.success) setCopied({ text });
    else toast.error(t('common.error'), { description: answer.message });
  };
  return { copied: copied?.text, copy: (text) => void write(text) };
}
