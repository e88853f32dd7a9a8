/*
 * Builds a report on demand, writes it to the clipboard through the host and confirms with a toast
 * and a check mark that lasts two seconds. The report is requested anew on each click, so it
 * reflects that moment.
 */
import { Check, ClipboardCopy } from 'lucide-react';
import { useEffect, useState } from 'react';
import { toast } from 'sonner';
import { useBusy } from '../../../hooks/useBusy';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';

const COPIED_MS = 2000;

/** Copies a report for support. */
export function CopyReportButton({ report }: { readonly report: () => Promise<string> }) {
  const { t } = useTranslation('common');
  const { isBusy: isWriting, during } = useBusy();
  const [isCopied, setIsCopied] = useState(false);
  // Starts the countdown when the mark appears; the cleanup stops the timer if the button goes
  // away first.
  useEffect(() => {
    if (!isCopied) return;
    const end = setTimeout(() => setIsCopied(false), COPIED_MS);
    return () => clearTimeout(end);
  }, [isCopied]);

  const copy = async () => {
    await during(async () => {
      const { success } = await host().clipboard.writeText(await report());
      // An unsuccessful write also removes a mark left by an earlier copy.
      setIsCopied(success);
      if (success) toast.success(t('errorPanel.diagnosticsCopied'));
      else toast.error(t('errorPanel.failedToCopyDiagnostics'));
    }, t('errorPanel.failedToCopyDiagnostics'));
  };
  return (
    <Button loading={isWriting} onClick={() => void copy()}>
      {isCopied ? <Check aria-hidden /> : <ClipboardCopy aria-hidden />}
      {t(isCopied ? 'errorPanel.copied' : 'errorPanel.copyDiagnostics')}
    </Button>
  );
}
