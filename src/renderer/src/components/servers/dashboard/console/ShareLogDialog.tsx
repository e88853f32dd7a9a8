/*
 * Walks the user through sharing a log: first a privacy notice with an upload button, then the
 * link with buttons to copy or open it. The upload runs in the main process over IPC, and its
 * answer sets either the link or the problem. Whether a link exists decides which of the two views
 * is shown. The parent owns the open state, so the dialog can only ask to be closed.
 */
import { Check, Copy, ExternalLink, FileText } from 'lucide-react';
import { useEffect, useState } from 'react';
import { toast } from 'sonner';
import type { ServerLogFile, ShareServerLogOptions } from '#shared/types/contract/servers/logs';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { failureText, toastFailure } from '../../../../lib/failure-text';
import { host } from '../../../../lib/host';
import { openPage } from '../../../../lib/open-page';
import { useTranslation } from '../../../../locales/useTranslation';
import { Button } from '../../../ui/Button';
import { Dialog } from '../../../ui/Dialog';
import { Input } from '../../../ui/Input';
import { Notice } from '../../../ui/Notice';
import { useCopy } from '../../../ui/useCopy';

interface Props {
  readonly serverId: string;
  /**
   * The name and category identify the file for the main process; the text of the log is not
   * passed from here.
   */
  readonly file: Pick<ServerLogFile, 'name' | 'category'>;
  readonly shareOptions?: ShareServerLogOptions;
  readonly open: boolean;
  readonly onClose: () => void;
}

/** Uploads a log and shows its link. */
export function ShareLogDialog({ serverId, file, shareOptions, open, onClose }: Props) {
  const { t } = useTranslation('dashboard');
  // Holds the copied text, so the button shows its tick only while that text equals the link.
  const { copied, copy } = useCopy();
  // Once set, it replaces the upload button with the one for finishing, so the same opening cannot
  // upload twice.
  const [link, setLink] = useState<string>();
  const [problem, setProblem] = useState<string>();
  const [isUploading, setIsUploading] = useState(false);
  // Clears the result of the previous upload at each opening. Nothing is cleared on closing, so
  // the contents do not jump back to the first view while the dialog disappears.
  useEffect(() => {
    if (!open) return;
    setLink(undefined);
    setProblem(undefined);
  }, [open]);

  // Handles its own errors, which is why the click handler can ignore the promise.
  const upload = async () => {
    setIsUploading(true);
    // Removes the message of a failed attempt as soon as the user tries again.
    setProblem(undefined);
    try {
      const answer = await host().ipc.invoke(
        IPC_CHANNELS.SHARE_SERVER_LOG,
        serverId,
        file.name,
        file.category,
        shareOptions,
      );
      // A refused upload arrives as an ordinary answer. Throwing it sends it down the same path as
      // a failed IPC call, so both are reported in one place.
      if (!answer.success) throw answer;
      setLink(answer.viewUrl);
      toast.success(t('logs.share.uploadSuccess'), { description: t('logs.share.uploadSuccessDesc') });
    } catch (error) {
      // The message stays in the dialog after the toast has gone, and the upload button remains
      // for another try.
      setProblem(failureText(error));
      toastFailure(t('logs.share.failedToShare'), error);
    } finally {
      // Has to run after a failure too; otherwise the dialog could no longer be closed, because
      // closing is blocked while this is true.
      setIsUploading(false);
    }
  };

  return (
    <Dialog
      open={open}
      // Closing is blocked during an upload, so that the user sees the link.
      onOpenChange={() => !isUploading && onClose()}
      title={t(file.category === 'crash-report' ? 'logs.share.titleCrash' : 'logs.share.titleLog')}
      description={t('logs.share.description')}
      footer={
        link ? (
          <Button variant="main" onClick={onClose}>
            {t('logs.share.done')}
          </Button>
        ) : (
          <>
            <Button variant="quiet" disabled={isUploading} onClick={onClose}>
              {t('logs.share.cancel')}
            </Button>
            <Button variant="main" loading={isUploading} onClick={() => void upload()}>
              {t(isUploading ? 'logs.share.uploading' : 'logs.share.uploadAndShare')}
            </Button>
          </>
        )
      }
    >
      <div className="flex flex-col gap-3">
        <p className="flex items-center gap-2">
          <FileText aria-hidden className="size-4 shrink-0 text-muted" />
          <span className="truncate font-medium">{file.name}</span>
        </p>
        {link ? (
          <>
            <Notice tone="success" title={t('logs.share.linkGenerated')}>
              {t('logs.share.linkNotice')}
            </Notice>
            <div className="flex gap-2">
              <Input mono readOnly aria-label={t('logs.share.linkGenerated')} value={link} title={link} />
              <Button onClick={() => copy(link)}>
                {copied === link ? <Check aria-hidden /> : <Copy aria-hidden />}
                {t(copied === link ? 'logs.share.copied' : 'logs.share.copy')}
              </Button>
            </div>
            <Button variant="soft" onClick={() => void openPage(link)}>
              <ExternalLink aria-hidden />
              {t('logs.share.openInBrowser')}
            </Button>
          </>
        ) : (
          <>
            <Notice title={t('logs.share.privacyNotice')}>
              <p>{t('logs.share.privacyDesc')}</p>
              <p className="text-muted">{t('logs.share.expirationNotice')}</p>
            </Notice>
            {problem && <Notice tone="error" title={problem} />}
          </>
        )}
      </div>
    </Dialog>
  );
}
