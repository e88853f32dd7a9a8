import { type ExternalToast, toast } from 'sonner';
import type { CfBrowserDownloadStatus } from '#shared/types/contract/content/curseforge';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { failureText, toastFailure } from '../../../lib/failure-text';
import { host } from '../../../lib/host';
import { withVisualOnlyText } from '../../../lib/visual-only-text';
import { t } from '../../../locales/i18n';

const FAILURE_MS = 8000;

/** The toast stays for a long time. Very flat, it fits above the first buttons of a dialog in a small window. */
const LASTING = 'w-[min(40rem,calc(100vw-1rem))]! pr-3.5! py-1.5!';

function cancel(downloadId: number): void {
  host()
    .ipc.invoke(IPC_CHANNELS.CANCEL_CF_BROWSER_DOWNLOADS, { downloadId })
    .catch((error) => toastFailure(t('common:cfDownload.failed'), error));
}

/**
 * Shows a toast for each open page from which the player has to download a file. The page has its own window,
 * which may be hidden behind this one.
 */
export function onCfBrowserDownloadStatus(status: CfBrowserDownloadStatus): void {
  const { phase, downloadId, label, fileName, percent, failure } = status;
  const id = `curseforge-download-${downloadId}`;
  const name = label.trim() || 'CurseForge';
  const lasting: ExternalToast = {
    id,
    duration: Number.POSITIVE_INFINITY,
    closeButton: false,
    className: LASTING,
    cancel: { label: t('common.cancel'), onClick: () => cancel(downloadId) },
  };
  switch (phase) {
    case 'waiting':
      if (failure) {
        toast.warning(t('common:cfDownload.otherFile'), {
          ...lasting,
          description: failureText({ failure }),
        });
      } else {
        toast.loading(t('common:cfDownload.waiting'), {
          ...lasting,
          description: t('common:cfDownload.whatToDo', { name }),
        });
      }
      break;
    case 'downloading':
      toast.loading(t('common:cfDownload.downloading'), {
        ...lasting,
        description: withVisualOnlyText(fileName ?? name, percent === undefined ? '' : ` · ${percent}%`),
      });
      break;
    case 'failed':
      toast.dismiss(id);
      toast.error(t('common:cfDownload.failed'), {
        description: failure ? failureText({ failure }) : (fileName ?? name),
        duration: FAILURE_MS,
      });
      break;
    default:
      toast.dismiss(id);
  }
}
