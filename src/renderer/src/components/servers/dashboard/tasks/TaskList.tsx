/*
 * Lists a server's scheduled tasks and lets the user enable, disable, edit or delete them. The
 * rows come from the live list that the parent passes in; toggling and deleting only ask the host,
 * and the result shows up when that list delivers new items. Creating and editing are left to the
 * parent through onEdit. Deleting goes through a confirmation dialog that has its own busy state.
 */
import { Pencil, Plus, Power, PowerOff, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import type { ScheduledTask } from '#shared/rules/scheduled-tasks';
import { useDialogWork } from '../../../../hooks/useDialogWork';
import type { LiveList } from '../../../../hooks/useLiveList';
import { failureText, toastFailure } from '../../../../lib/failure-text';
import { host } from '../../../../lib/host';
import { useTranslation } from '../../../../locales/useTranslation';
import { Badge } from '../../../ui/Badge';
import { Button } from '../../../ui/Button';
import { Card } from '../../../ui/Card';
import { Dialog } from '../../../ui/Dialog';
import { EmptyState } from '../../../ui/EmptyState';
import { FailedState } from '../../../ui/FailedState';
import { IconButton } from '../../../ui/IconButton';
import { LoadingState } from '../../../ui/LoadingState';
import { Table } from '../../../ui/Table';
import { TabPage } from '../../../ui/TabPage';
import { useTimeUnits } from '../time-units';
import { repeatKindOf } from './repeat-kinds';

interface Props {
  readonly serverId: string;
  /**
   * Carries the items, a problem if loading failed, and a retry function. The items are undefined
   * until there is something to show, which differs from an empty list.
   */
  readonly tasks: LiveList<ScheduledTask>;
  /** Called without a task to create a new one. */
  readonly onEdit: (task?: ScheduledTask) => void;
}

export function TaskList({ serverId, tasks: { items: tasks, problem, retry }, onEdit }: Props) {
  const { t, language } = useTranslation('dashboard');
  const { intervalText } = useTimeUnits();
  // Stays set after the dialog closes, so that DeleteTaskDialog remains mounted and still has a
  // task name to show. The next delete click replaces it.
  const [taskToDelete, setTaskToDelete] = useState<ScheduledTask>();
  // Opens and closes the dialog separately from the task it is about.
  const [isAsking, setIsAsking] = useState(false);

  // Sends just the task's id and no wanted state, so the host decides the direction. The badge and
  // the button change when the live list brings the updated task, not here.
  const toggle = async ({ id }: ScheduledTask) => {
    try {
      await host().scheduler.toggleEnabled({ serverId, taskId: id });
      toast(t('scheduler.toasts.taskUpdated'), { description: t('scheduler.toasts.taskUpdatedDesc') });
    } catch (error) {
      // Handled here because the click handler discards the promise, and a rejection would
      // otherwise go unhandled.
      toastFailure(t('scheduler.toasts.failedToUpdate'), error);
    }
  };

  // This function and the four after it each render one cell. The table columns and the narrow
  // layout share them, so a change here affects both. The title keeps a long name readable where
  // the narrow layout cuts it off.
  const name = (task: ScheduledTask) => (
    <span title={task.name} className="font-semibold">
      {task.name}
    </span>
  );
  // The defaults match those of the form's draft, so a task without interval fields reads as 1
  // hour in both places.
  const repeat = ({ repeatType, intervalValue = 1, intervalUnit = 'hours' }: ScheduledTask) => {
    // The icon serves every repeat type, but the label is replaced for intervals by a text with
    // the actual value and unit.
    const { label, Icon } = repeatKindOf(repeatType);
    return (
      <span className="inline-flex max-w-full items-center gap-2 align-middle">
        <Icon aria-hidden className="size-4 shrink-0 text-muted" />
        <span className="truncate">
          {repeatType === 'interval'
            ? t('scheduler.repeatEvery', { interval: intervalText(intervalValue, intervalUnit) })
            : t(label)}
        </span>
      </span>
    );
  };
  const status = ({ enabled }: ScheduledTask) => (
    <Badge tone={enabled ? 'online' : 'danger'}>
      {t(enabled ? 'scheduler.statusEnabled' : 'scheduler.statusDisabled')}
    </Badge>
  );
  // A missing or zero time counts as not scheduled and is never turned into a date. With h23,
  // midnight reads as 00 and not as 24.
  const nextRun = ({ nextRun: at }: ScheduledTask) =>
    at ? (
      <span className="tabular-nums">{new Date(at).toLocaleString(language, { hourCycle: 'h23' })}</span>
    ) : (
      <em className="text-muted">{t('scheduler.notScheduled')}</em>
    );
  // The button labels are the same in every row, so the task name is added as a description to
  // tell them apart in a screen reader. The first button names what a click will do, not the
  // present state: an enabled task offers to be disabled.
  const actions = (task: ScheduledTask) => (
    <span className="inline-flex gap-1 align-middle">
      <IconButton
        label={t(task.enabled ? 'scheduler.disableTaskTooltip' : 'scheduler.enableTaskTooltip')}
        aria-description={task.name}
        onClick={() => void toggle(task)}
      >
        {task.enabled ? <PowerOff aria-hidden /> : <Power aria-hidden />}
      </IconButton>
      <IconButton
        label={t('scheduler.editTaskTooltip')}
        aria-description={task.name}
        onClick={() => onEdit(task)}
      >
        <Pencil aria-hidden />
      </IconButton>
      <IconButton
        label={t('scheduler.deleteTaskTooltip')}
        aria-description={task.name}
        variant="quietDanger"
        onClick={() => {
          // Both states are set in the same event, so React renders them together and the dialog
          // opens with the right task.
          setTaskToDelete(task);
          setIsAsking(true);
        }}
      >
        <Trash2 aria-hidden />
      </IconButton>
    </span>
  );

  // The order of the checks matters: a problem wins over any items, undefined items mean loading,
  // and only a list that has arrived can be reported as empty. Without the second check, reading
  // the length would fail.
  return (
    <TabPage
      title={t('scheduler.title')}
      description={t('scheduler.subtitle')}
      actions={
        <Button variant="main" onClick={() => onEdit()}>
          <Plus aria-hidden />
          {t('scheduler.createNewTask')}
        </Button>
      }
    >
      {problem ? (
        <FailedState title={t('common.error')} description={failureText(problem)} onRetry={retry} />
      ) : !tasks ? (
        <LoadingState />
      ) : tasks.length === 0 ? (
        <EmptyState title={t('scheduler.empty.title')} description={t('scheduler.empty.description')} />
      ) : (
        <Card>
          <Table
            label={t('scheduler.title')}
            rows={tasks}
            rowKey={({ id }) => id}
            columns={[
              { id: 'name', header: t('scheduler.table.taskName'), cell: name },
              { id: 'repeat', header: t('scheduler.table.repeat'), width: 'w-40', cell: repeat },
              { id: 'status', header: t('scheduler.table.status'), width: 'w-32', cell: status },
              { id: 'next', header: t('scheduler.table.nextRun'), width: 'w-46', cell: nextRun },
              {
                id: 'actions',
                header: t('scheduler.table.actions'),
                align: 'center',
                width: 'w-36',
                cell: actions,
              },
            ]}
            narrow={{
              below: 760,
              // Puts the name and status above the repeat and next run, with the actions beside
              // them. Name and next run are truncated so that the buttons keep their room.
              row: (task) => (
                <div className="flex items-center gap-3">
                  <div className="min-w-0 flex-1">
                    <p className="flex items-center gap-2">
                      <span className="truncate">{name(task)}</span>
                      {status(task)}
                    </p>
                    <p className="mt-0.5 flex gap-3 text-xs text-muted">
                      {repeat(task)}
                      <span className="truncate">{nextRun(task)}</span>
                    </p>
                  </div>
                  {actions(task)}
                </div>
              ),
            }}
          />
        </Card>
      )}
      {taskToDelete && (
        <DeleteTaskDialog
          serverId={serverId}
          task={taskToDelete}
          open={isAsking}
          onClose={() => setIsAsking(false)}
        />
      )}
    </TabPage>
  );
}

interface DeleteProps {
  readonly serverId: string;
  readonly task: ScheduledTask;
  /**
   * Separate from `task`, which is still set while the dialog is closed.
   */
  readonly open: boolean;
  readonly onClose: () => void;
}

/**
 * Asks for confirmation and then deletes the task. The work runs inside `during` from
 * useDialogWork, which supplies the busy flag for the confirm button and takes the title for a
 * failure.
 */
function DeleteTaskDialog({ serverId, task, open, onClose }: DeleteProps) {
  const { t } = useTranslation('dashboard');
  // The task's id tells the hook which item the work belongs to, because the same mounted dialog
  // can be given another task later.
  const { isBusy: isDeleting, during, close } = useDialogWork({ item: task.id, open, onClose });
  const confirm = () =>
    during(async () => {
      // The steps below wait for the host. If the call rejects, neither the success toast nor the
      // close runs, and the error goes to `during`.
      await host().scheduler.deleteTask({ serverId, taskId: task.id });
      toast.warning(t('scheduler.toasts.taskDeleted'), {
        description: t('scheduler.toasts.taskDeletedDesc'),
      });
      // Uses the hook's close and not onClose, which the cancel button calls directly.
      close();
    }, t('scheduler.toasts.failedToDelete'));
  return (
    <Dialog
      open={open}
      onOpenChange={onClose}
      title={t('scheduler.deleteDialog.title')}
      description={t('scheduler.deleteDialog.description')}
      footer={
        <>
          <Button variant="quiet" onClick={onClose}>
            {t('scheduler.deleteDialog.cancel')}
          </Button>
          <Button variant="danger" loading={isDeleting} onClick={() => void confirm()}>
            <Trash2 aria-hidden />
            {t('scheduler.deleteDialog.confirm')}
          </Button>
        </>
      }
    >
      <p className="font-semibold wrap-anywhere">{task.name}</p>
    </Dialog>
  );
}
