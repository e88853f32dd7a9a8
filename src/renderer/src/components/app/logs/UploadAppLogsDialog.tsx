/*
 * Lets the user upload the application's logs, together with a server's log and the report of a
 * server creation where there are any. Opening the dialog clears the earlier result and records
 * which creation is in view; the upload then sends everything in one request to the host and ends
 * in either a link or a problem. The body and the footer both switch on whether a link exists. An
 * upload is not cancelled by closing the dialog, so a counter of closings decides whether its
 * outcome may still change what is shown, while toasts appear in either case.
 */
import { Check, CloudUpload, Copy, ExternalLink, ShieldCheck } from 'lucide-react';
import { useRef, useState } from 'react';
import { useLocation } from 'react-router';
import { toast } from 'sonner';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { useOnOpen } from '../../../hooks/useOnOpen';
import type { LogUploadRequest } from '../../../lib/dialog-events';
import { failureText, toastFailure } from '../../../lib/failure-text';
import { host } from '../../../lib/host';
import { openPage } from '../../../lib/open-page';
import { openProductPage } from '../../../lib/product-pages';
import { useTranslation } from '../../../locales/useTranslation';
import { useServerListStore } from '../../../stores/useServerListStore';
import { useUIStateStore } from '../../../stores/useUIStateStore';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { Input } from '../../ui/Input';
import { Notice } from '../../ui/Notice';
import { SettingRow } from '../../ui/SettingRow';
import { Switch } from '../../ui/Switch';
import { useCopy } from '../../ui/useCopy';
import { type CreationInView, creationInView } from './creation-in-view';
import { buildWizardInstallReport } from './wizard-install-report';

/** Without a server id, the dialog offers the log of the selected server. */
interface Props extends Pick<LogUploadRequest, 'serverId' | 'extraLogs'> {
  /**
   * The parent owns this value; the dialog only asks for a change through onOpenChange.
   */
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

/** Uploads the application's logs and shows the link, which the user can send to support. */
export function UploadAppLogsDialog({ open, onOpenChange, serverId, extraLogs }: Props) {
  const { t } = useTranslation(['settings', 'common']);
  const place = useLocation();
  const { copied, copy } = useCopy();
  const [link, setLink] = useState<string>();
  const [problem, setProblem] = useState<string>();
  const [isUploading, setIsUploading] = useState(false);
  const [includeServerLog, setIncludeServerLog] = useState(true);
  // Kept in state and not read on each render, so the list of contents and the uploaded report
  // concern the same creation, even if the user moves to another screen.
  const [creation, setCreation] = useState<CreationInView>();
  /** Results of an upload are ignored when the dialog was closed or reopened meanwhile. */
  const opening = useRef(0);
  const selected = useUIStateStore((state) => state.selectedServerId);
  // An explicit id has priority over the selection. The result is undefined when the id is not in
  // the list, which hides the switch and leaves the server's log out of the request.
  const server = useServerListStore(({ servers }) => servers.find(({ id }) => id === (serverId ?? selected)));

  // Without this reset, a reopened dialog would still show the link or the problem of the previous
  // upload. It also ends the loading state of an upload that was abandoned by closing.
  useOnOpen(open, () => {
    setLink(undefined);
    setProblem(undefined);
    setIsUploading(false);
    setIncludeServerLog(true);
    setCreation(creationInView(place));
  });

  const upload = async () => {
    // Remembers the count at the start. If it is 0 and the user closes the dialog, the count
    // becomes 1, and the comparison in ifShown then drops each later change of this upload.
    const begun = opening.current;
    const ifShown = (change: () => void) => opening.current === begun && change();
    setIsUploading(true);
    setProblem(undefined);
    try {
      // The extra logs of the caller are spread last, so an entry of theirs called
      // wizard_installation would replace the report built here. The report is built at the time
      // of the upload, but from the creation recorded on opening.
      const answer = await host().ipc.invoke(IPC_CHANNELS.UPLOAD_APP_LOGS, {
        serverId: server?.id,
        includeServerLog: Boolean(server) && includeServerLog,
        extraLogs: {
          ...(creation && { wizard_installation: await buildWizardInstallReport(creation) }),
          ...extraLogs,
        },
      });
      // A refused upload comes back as an answer and not as a rejection. Throwing it sends both
      // kinds of failure through the same catch block.
      if (!answer.success) throw answer;
      const { viewUrl } = answer;
      const isClosed = opening.current !== begun;
      ifShown(() => setLink(viewUrl));
      toast.success(t('uploadLogs.successToastTitle'), {
        description: t('uploadLogs.successToastDesc'),
        // The closed dialog can no longer show the link.
        ...(isClosed && { action: { label: t('uploadLogs.copy'), onClick: () => copy(viewUrl) } }),
      });
    } catch (error) {
      // The text inside the dialog is only for the opening that started the upload, whereas the
      // toast below also reaches a user who has closed it.
      ifShown(() => setProblem(failureText(error)));
      toastFailure(t('uploadLogs.failedToastTitle'), error);
    }
    // Reached after success and failure alike. The check matters here too: a late end of an
    // abandoned upload must not switch off the loading state of a newer one.
    ifShown(() => setIsUploading(false));
  };
  // Handles closing by the dialog itself as well as by its buttons. Buttons that called
  // onOpenChange directly would skip the count, and a running upload would still write into the
  // state.
  const close = (isOpen: boolean) => {
    if (!isOpen) opening.current += 1;
    onOpenChange(isOpen);
  };

  return (
    <Dialog
      open={open}
      onOpenChange={close}
      title={t('uploadLogs.title')}
      description={t('uploadLogs.description')}
      footer={
        link ? (
          <Button variant="main" onClick={() => close(false)}>
            {t('uploadLogs.done')}
          </Button>
        ) : (
          <>
            <Button variant="quiet" disabled={isUploading} onClick={() => close(false)}>
              {t('common.cancel')}
            </Button>
            <Button variant="main" loading={isUploading} onClick={() => void upload()}>
              <CloudUpload aria-hidden />
              {t(isUploading ? 'uploadLogs.uploading' : 'uploadLogs.upload')}
            </Button>
          </>
        )
      }
    >
      {link ? (
        <div className="flex flex-col gap-3">
          <Notice tone="success" title={t('uploadLogs.successHeading')}>
            {t('uploadLogs.successExplanation')}
          </Notice>
          <div className="flex gap-2">
            <Input
              mono
              readOnly
              aria-label={t('uploadLogs.successToastDesc')}
              value={link}
              onClick={(event) => event.currentTarget.select()}
            />
            <Button onClick={() => copy(link)}>
              {copied === link ? <Check aria-hidden /> : <Copy aria-hidden />}
              {t(copied === link ? 'uploadLogs.copied' : 'uploadLogs.copy')}
            </Button>
          </div>
          <div className="grid grid-cols-2 gap-2">
            <Button variant="soft" onClick={() => void openPage(link)}>
              <ExternalLink aria-hidden />
              {t('uploadLogs.openBrowser')}
            </Button>
            <Button onClick={() => openProductPage('website', '/discord')}>
              {t('uploadLogs.goToDiscord')}
            </Button>
          </div>
        </div>
      ) : (
        <div className="flex flex-col gap-3">
          {server && (
            <div className="rounded-xl border border-line-strong">
              <SettingRow
                label={t('uploadLogs.includeServerLog')}
                description={t('uploadLogs.includeServerLogDesc')}
              >
                <Switch
                  checked={includeServerLog}
                  onCheckedChange={setIncludeServerLog}
                  disabled={isUploading}
                />
              </SettingRow>
            </div>
          )}
          <section>
            <h3 className="font-medium">{t('uploadLogs.whatIncluded')}</h3>
            <ul className="list-disc pl-5 text-muted">
              <li>{t('uploadLogs.specSystem')}</li>
              <li>{t('uploadLogs.specConsole')}</li>
              <li>{t('uploadLogs.specPlayit')}</li>
              {server && includeServerLog && (
                <li className="text-text">{t('uploadLogs.specServerLog', { name: server.name })}</li>
              )}
              {creation && <li className="text-text">{t('uploadLogs.specWizard')}</li>}
            </ul>
          </section>
          <Notice tone="warning" icon={<ShieldCheck />} title={t('uploadLogs.privacyTitle')}>
            {t('uploadLogs.privacyDesc')}
          </Notice>
          {problem && <Notice tone="error" title={problem} />}
        </div>
      )}
    </Dialog>
  );
}
