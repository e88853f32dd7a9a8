/*
 * Waits for the event that announces a manual update, then opens a dialog with both version
 * numbers and the steps that suit this installation. The event's payload is kept as state, and
 * updateMethodFor picks from it one of four components, which share the same props. DirectUpdate
 * asks the host to start the update and closes the dialog on success; the other three give a
 * download button, with terminal commands where a package manager or macOS is involved. Closing
 * the dialog keeps the payload, and the next event replaces it and opens the dialog again.
 */
import { ArrowRight } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { UpdateInfo, UpdateProgress } from '#shared/types/contract/app/updates';
import { host } from '../../../lib/host';
import { openPage } from '../../../lib/open-page';
import { openProductPage } from '../../../lib/product-pages';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { Progress } from '../../ui/Progress';
import { CommandLine, PackageCommands } from './PackageCommands';
import { toastUpdateFailure } from './update-failure';

const openDownload = ({ downloadUrl }: UpdateInfo): void => {
  // A missing or empty address leads to the download page of the product's website instead, so the
  // button has a target in either case.
  if (downloadUrl) void openPage(downloadUrl);
  else openProductPage('website', '/download');
};

/** Shows a new version that the user has to install, with instructions for the kind of installation. */
export function UpdateAvailableDialog() {
  const { t } = useTranslation('common');
  const [isOpen, setIsOpen] = useState(false);
  const [info, setInfo] = useState<UpdateInfo>();
  useEffect(
    () =>
      host().ipc.on('UPDATE_AVAILABLE_MANUAL', (update) => {
        // Both states are set together, so the dialog opens with the details of this event and not
        // those of an earlier one.
        setInfo(update);
        setIsOpen(true);
      }),
    [],
  );
  // Must stay below the hooks, which React needs in the same order on each render. Until the first
  // event there are no versions to show.
  if (!info) return null;
  // The result is one of the components defined at module level, so it stays the same between
  // renders. A component created here would be mounted anew each time, and DirectUpdate would lose
  // its progress.
  const UpdateMethod = updateMethodFor(info);
  return (
    <Dialog
      open={isOpen}
      onOpenChange={setIsOpen}
      title={t('update.dialogTitle')}
      description={t('update.dialogDescription')}
      footerNote={
        <Button
          variant="quiet"
          className="-ml-3"
          onClick={() => openProductPage('website', '/blog?tag=change-log')}
        >
          {t('update.viewChangelog')}
        </Button>
      }
      footer={<Button onClick={() => setIsOpen(false)}>{t('update.dismissRemindLater')}</Button>}
    >
      <div className="flex flex-col gap-4">
        <dl className="flex items-center justify-center gap-8 rounded-xl border border-line-strong p-3 text-center">
          <Version label={t('update.installedVersion')} version={info.currentVersion} />
          <ArrowRight aria-hidden className="size-4 text-muted" />
          <Version label={t('update.latestVersion')} version={info.latestVersion} isNew />
        </dl>
        <UpdateMethod info={info} onStarted={() => setIsOpen(false)} />
      </div>
    </Dialog>
  );
}

interface VersionProps {
  readonly label: string;
  readonly version: string;
  readonly isNew?: boolean;
}

const Version = ({ label, version, isNew }: VersionProps) => (
  <div>
    <dt className="text-xs text-muted">{label}</dt>
    <dd className={isNew ? 'font-semibold text-accent' : 'font-semibold'}>v{version}</dd>
  </div>
);

interface UpdateMethodProps {
  readonly info: UpdateInfo;
  /**
   * Closes the dialog. Only DirectUpdate calls it; the other methods leave the dialog open so that
   * the user can follow the instructions.
   */
  readonly onStarted: () => void;
}

function updateMethodFor({ detectedManager, platform, updateCommand }: UpdateInfo) {
  // Without a package manager, any command only means that the application cannot update itself.
  if (detectedManager === 'direct') return updateCommand ? ManualDownload : DirectUpdate;
  // The platform counts only once 'direct' is ruled out: 'apt' on 'linux' gives PackageUpdate, any
  // manager other than 'direct' on 'darwin' gives MacUpdate, and 'direct' on 'darwin' has already
  // returned above.
  return platform === 'darwin' ? MacUpdate : PackageUpdate;
}

/** The application updates itself when the user clicks the button. */
function DirectUpdate({ info, onStarted }: UpdateMethodProps) {
  const { t } = useTranslation('common');
  const [isUpdating, setIsUpdating] = useState(false);
  const [progress, setProgress] = useState<UpdateProgress>();
  // Listens for as long as this component is mounted, not just after a click; the bar still
  // appears only while isUpdating is true.
  useEffect(() => host().ipc.on('UPDATE_DOWNLOADING', setProgress), []);

  const update = async () => {
    setIsUpdating(true);
    try {
      const answer = await host().startAppUpdate();
      // Throwing the answer itself sends a refusal down the same path as a rejected call, so that
      // toastUpdateFailure gets the details of either.
      if (!answer.success) throw answer;
      onStarted();
    } catch (problem) {
      toastUpdateFailure(problem);
    }
    // Reached after success and failure alike, because the catch block does not throw again. After
    // a failure the dialog is still open, and the button offers the update once more.
    setIsUpdating(false);
  };
  return (
    <>
      <p>{t(info.hasFailedHere ? 'update.failedHereNotice' : 'update.directDisabledNotice')}</p>
      <Button variant="main" loading={isUpdating} onClick={() => void update()}>
        {t(
          isUpdating ? 'update.startingUpdate' : info.hasFailedHere ? 'update.tryAgain' : 'update.updateNow',
        )}
      </Button>
      {isUpdating && progress && <Progress label={t('update.startingUpdate')} value={progress.percent} />}
      <Download info={info} text={t('update.manual')} />
    </>
  );
}

/** For an installation that cannot replace its own files. */
const ManualDownload = ({ info }: UpdateMethodProps) => {
  const { t } = useTranslation('common');
  return <Download info={info} text={t('update.direct')} />;
};

/**
 * The Homebrew command is fixed here and updateCommand is not read; info serves only to find the
 * download address.
 */
function MacUpdate({ info }: UpdateMethodProps) {
  const { t } = useTranslation('common');
  return (
    <>
      <p>{t('update.macNotice')}</p>
      <CommandLine title={t('update.homebrewCask')} command="brew upgrade --cask vezorivarive" />
      <Button variant="main" onClick={() => openDownload(info)}>
        {t('update.downloadMacInstaller')}
      </Button>
    </>
  );
}

function PackageUpdate({ info }: UpdateMethodProps) {
  const { t } = useTranslation('common');
  return (
    <>
      <PackageCommands info={info} />
      <Download info={info} text={t('update.direct')} />
    </>
  );
}

function Download({ info, text }: { readonly info: UpdateInfo; readonly text: string }) {
  const { t } = useTranslation('common');
  return (
    <p className="flex items-center justify-between gap-4 text-muted">
      {text}
      <Button onClick={() => openDownload(info)}>{t('update.goToDownloads')}</Button>
    </p>
  );
}
