/*
 * Asks the user what to do about a backup before a mod or plugin is switched, and then runs the
 * switch that the parent passed in. While the dialog is open, useDependencies fetches which other
 * mods are concerned, and Findings displays the answer. Both ways of continuing end in proceed,
 * which awaits onProceed and then closes the dialog. The backup way gets there only if the backup
 * succeeded. The state "running" ties it together: it locks the buttons and keeps the dialog from
 * being dismissed during the work.
 */
import { ShieldAlert } from 'lucide-react';
import { useEffect, useState } from 'react';
import { toast } from 'sonner';
import type { InstalledContent } from '#shared/rules/installed-content';
import type { ModDependencyReport } from '#shared/types/contract/content/jars';
import type { ServerRecord } from '#shared/types/server-record';
import { whileBusy } from '../../../../hooks/useBusy';
import { toastFailure } from '../../../../lib/failure-text';
import { host } from '../../../../lib/host';
import { useTranslation } from '../../../../locales/useTranslation';
import { Button } from '../../../ui/Button';
import { Dialog } from '../../../ui/Dialog';
import { Notice } from '../../../ui/Notice';
import { Spinner } from '../../../ui/Spinner';
import { backUpBefore } from '../backups/backup-work';
import { isPaper } from './server-content';

/** A mod or plugin to enable or disable after the user has decided about a backup. */
export interface PendingSwitch {
  /**
   * Its file name identifies it in the dependency check, and its name appears in the texts.
   */
  readonly mod: InstalledContent;
  readonly enable: boolean;
}

/**
 * The parent owns both the pending switch and the open state. The dialog only reports back through
 * the two callbacks.
 */
interface Props {
  readonly server: ServerRecord;
  readonly pending: PendingSwitch;
  /** The content stays during the closing animation. */
  readonly open: boolean;
  readonly onClose: () => void;
  /**
   * The promise should last as long as the change does, because the dialog stays busy and open
   * until it settles.
   */
  readonly onProceed: () => Promise<void>;
}

/** Other mods affected by disabling this one, read at each opening. Undefined while loading. */
function useDependencies(server: ServerRecord, { mod, enable }: PendingSwitch, isOpen: boolean) {
  // Has three states: undefined while the answer is awaited, null when there is nothing to
  // display, and otherwise the report. The dialog shows a spinner only for undefined, so null must
  // not be replaced by it.
  const [report, setReport] = useState<ModDependencyReport | null>();
  const { fileName } = mod;
  const isPlugin = isPaper(server);
  useEffect(() => {
    if (!isOpen) return;
    // Enabling needs no check, so the spinner goes away without a request to the host.
    if (enable) return setReport(null);
    // Belongs to this run of the effect alone. An answer that arrives after closing, or after a
    // change to another mod, finds it false and is dropped instead of overwriting the newer state.
    let isWanted = true;
    // Removes the report of the previous opening, which would otherwise be displayed until the new
    // answer arrives.
    setReport(undefined);
    const asked = host().checkServerModDependencies({ serverId: server.id, fileName, isPaper: isPlugin });
    // A refused answer and a rejected call both become null. A failed check thus hides the
    // findings but does not keep the user from continuing.
    asked
      .then((answer) => (answer.success ? answer.data : null))
      .catch(() => null)
      .then((newReport) => isWanted && setReport(newReport));
    return () => {
      isWanted = false;
    };
  }, [server.id, fileName, enable, isPlugin, isOpen]);
  return report;
}

/**
 * Offers a backup before a mod or plugin is enabled or disabled, because that can remove blocks from the
 * world.
 */
export function ModBackupWarningDialog({ server, pending, open, onClose, onProceed }: Props) {
  const { t } = useTranslation('dashboard');
  // Names the work in progress, so that the button in question shows it while the other one is
  // disabled. Any value also disables Cancel and makes the dialog ignore requests to close.
  const [running, setRunning] = useState<'backup' | 'change'>();
  const report = useDependencies(server, pending, open);
  const modName = pending.mod.name;
  const itemType = t(
    isPaper(server)
      ? 'dashboard.mods.modBackupWarningDialog.itemTypePlugin'
      : 'dashboard.mods.modBackupWarningDialog.itemTypeMod',
  );

  // Shared by both buttons. Closing comes last, so the dialog remains visible during the change.
  const proceed = async () => {
    await whileBusy((isBusy) => setRunning(isBusy ? 'change' : undefined), onProceed);
    onClose();
  };
  const backUpAndProceed = async () => {
    setRunning('backup');
    // The id lets the later success or failure message replace this loading message instead of
    // appearing beside it.
    const id = toast.loading(t('dashboard.mods.modBackupWarningDialog.creatingBackupToast', { modName }));
    try {
      await backUpBefore(server);
      toast.success(t('dashboard.mods.modBackupWarningDialog.backupSuccessToast'), { id });
    } catch (problem) {
      toastFailure(t('dashboard.mods.modBackupWarningDialog.backupFailedToast'), problem, { id });
      // Leaves before proceed, so nothing is switched without the backup that was asked for. The
      // dialog stays open with its buttons enabled again, for another attempt or for continuing
      // without a backup.
      return setRunning(undefined);
    }
    await proceed();
  };

  return (
    <Dialog
      open={open}
      onOpenChange={(next) => !next && !running && onClose()}
      width="medium"
      title={t(
        pending.enable
          ? 'dashboard.mods.modBackupWarningDialog.titleEnable'
          : 'dashboard.mods.modBackupWarningDialog.titleDisable',
        { itemType },
      )}
      description={modName}
      footer={
        <>
          <Button variant="quiet" disabled={running !== undefined} onClick={onClose}>
            {t('dashboard.mods.modBackupWarningDialog.cancel')}
          </Button>
          <Button
            disabled={running === 'backup'}
            loading={running === 'change'}
            onClick={() => void proceed()}
          >
            {t('dashboard.mods.modBackupWarningDialog.proceedWithoutBackup')}
          </Button>
          <Button
            variant="main"
            disabled={running === 'change'}
            loading={running === 'backup'}
            onClick={() => void backUpAndProceed()}
          >
            {t('dashboard.mods.modBackupWarningDialog.createBackupAndProceed')}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        {report === undefined && (
          <p role="status" className="flex items-center gap-2 text-muted">
            <Spinner />
            {t('dashboard.mods.modBackupWarningDialog.checkingDependencies')}
          </p>
        )}
        {report && <Findings report={report} itemType={itemType} modName={modName} />}
        <Notice
          tone="warning"
          icon={<ShieldAlert />}
          title={t('dashboard.mods.modBackupWarningDialog.safetyWarning', { itemType })}
        />
      </div>
    </Dialog>
  );
}

interface FindingsProps {
  readonly report: ModDependencyReport;
  readonly itemType: string;
  readonly modName: string;
}

/**
 * Displays dependents as an error, since they need the mod that is being disabled, and its own
 * dependencies as plain information. With both lists empty it renders nothing.
 */
function Findings({ report: { dependents, dependencies }, itemType, modName }: FindingsProps) {
  const { t } = useTranslation('dashboard');
  const count = dependents.length;
  return (
    <>
      {count > 0 && (
        <Notice
          tone="error"
          title={t('dashboard.mods.modBackupWarningDialog.dependentsDetected', { itemType, count })}
        >
          <p>{t('dashboard.mods.modBackupWarningDialog.dependentsWarning', { itemType, modName })}</p>
          <ul className="max-h-32 overflow-y-auto">
            {dependents.map(({ name, fileName }) => (
              <li key={fileName} title={fileName} className="truncate">
                {name} <span className="text-muted">({fileName})</span>
              </li>
            ))}
          </ul>
        </Notice>
      )}
      {dependencies.length > 0 && (
        <div>
          <p className="text-xs text-muted">
            {t('dashboard.mods.modBackupWarningDialog.dependenciesDeclared', { itemType })}
          </p>
          <ul className="mt-1.5 flex max-h-24 flex-wrap gap-1.5 overflow-y-auto">
            {dependencies.map(({ id, name, isInstalled }) => (
              <li
                key={id}
                title={t(
                  isInstalled
                    ? 'dashboard.mods.modBackupWarningDialog.installed'
                    : 'dashboard.mods.modBackupWarningDialog.notInstalled',
                )}
                className="rounded-md bg-raised px-2 py-0.5 text-xs"
              >
                {name || id}
              </li>
            ))}
          </ul>
        </div>
      )}
    </>
  );
}
