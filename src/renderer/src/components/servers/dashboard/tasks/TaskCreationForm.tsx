/*
 * Edits a new or existing scheduled task as a local draft and sends it to the host. Inputs change
 * the draft through one function that also clears stale errors; saving validates the whole draft
 * before it writes. A successful save and a discard both set isDone, and an effect then closes the
 * form. LeaveQuestion uses the same save and waits for a running write before it decides whether
 * changes would be lost.
 */
import { X } from 'lucide-react';
import { RadioGroup } from 'radix-ui';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { toast } from 'sonner';
import type { ScheduledTask } from '#shared/rules/scheduled-tasks';
import { toastFailure } from '../../../../lib/failure-text';
import { host } from '../../../../lib/host';
import { isSameData } from '../../../../lib/same-data';
import { useTranslation } from '../../../../locales/useTranslation';
import { navigateWithDashboardLeaveGuard } from '../../../../stores/useUIStateStore';
import { Button } from '../../../ui/Button';
import { Field } from '../../../ui/Field';
import { IconButton } from '../../../ui/IconButton';
import { Input } from '../../../ui/Input';
import { NumberField } from '../../../ui/NumberField';
import { Select } from '../../../ui/Select';
import { TabPage } from '../../../ui/TabPage';
import { LeaveQuestion } from '../LeaveQuestion';
import { type TimeUnit, useTimeUnits } from '../time-units';
import { needsTime, OFFERED_REPEATS, REPEAT_KINDS, type RepeatType } from './repeat-kinds';
import { StepsEditor } from './StepsEditor';
import {
  newStep,
  parseCommandsToSteps,
  readTime,
  serializeStepsToCommands,
  stepsProblem,
  timeOneHourFrom,
  toTimeInputValue,
} from './task-steps';

interface Draft {
  readonly name: string;
  /**
   * Held as editable rows, and turned back into the task's command text when it is written.
   */
  readonly steps: ReturnType<typeof parseCommandsToSteps>;
  /** As "HH:MM:SS". */
  readonly time: string;
  /**
   * Decides which other fields are shown and sent. Hidden fields keep their draft values, so
   * switching from interval to another type and back loses nothing.
   */
  readonly repeatType: RepeatType;
  readonly intervalValue: number;
  readonly intervalUnit: TimeUnit;
}

/**
 * Fills the gaps of a stored task so that each input has a value. A repeat type without an entry
 * in REPEAT_KINDS becomes 'once', and a missing interval becomes 1 hour.
 */
const draftOf = (task: ScheduledTask): Draft => ({
  name: task.name ?? '',
  steps: parseCommandsToSteps(task.commands ?? ''),
  time: toTimeInputValue(task.time ?? ''),
  repeatType: task.repeatType in REPEAT_KINDS ? task.repeatType : 'once',
  intervalValue: task.intervalValue ?? 1,
  intervalUnit: task.intervalUnit ?? 'hours',
});

/** The invalid fields of a draft, with the reasons. */
const problemsOf = ({ name, steps, time, repeatType }: Draft) =>
  ({
    name: !name.trim()
      ? 'scheduler.validation.nameRequired'
      : name.length < 3
        ? 'scheduler.validation.nameMinLength'
        : undefined,
    steps: stepsProblem(steps, repeatType),
    time:
      !needsTime(repeatType) || readTime(time)
        ? undefined
        : time.trim()
          ? 'scheduler.validation.invalidTimeFormat'
          : 'scheduler.validation.timeRequired',
  }) as const;
/**
 * Partial, because nothing is known before the first check. A save fills in every field, while
 * leaving the time input updates the time alone.
 */
type Problems = Partial<ReturnType<typeof problemsOf>>;

interface Props {
  readonly serverId: string;
  /** Undefined for a new task. */
  readonly task?: ScheduledTask;
  readonly onClose: () => void;
}

export function TaskCreationForm({ serverId, task, onClose }: Props) {
  const { t, language } = useTranslation('dashboard');
  const { unitOptions } = useTimeUnits();
  // The initializer runs on the first render only, so later changes to the task prop do not
  // overwrite what the user has typed. A new task starts with a restart every 2 hours and a time
  // from timeOneHourFrom.
  const [draft, setDraft] = useState<Draft>(() =>
    task
      ? draftOf(task)
      : {
          name: t('scheduler.form.defaultTaskName'),
          steps: [newStep({ kind: 'restart' })],
          time: timeOneHourFrom(Date.now()),
          repeatType: 'interval',
          intervalValue: 2,
          intervalUnit: 'hours',
        },
  );
  // useState ignores its argument after the first render, so this stays the starting draft. An
  // untouched new task equals it and does not count as unsaved.
  const [initialDraft] = useState(draft);
  const [problems, setProblems] = useState<Problems>({});
  const [isSaving, setIsSaving] = useState(false);
  const [isDone, setIsDone] = useState(false);
  // Holds the promise of the latest write, which resolves to whether it succeeded. It is a ref
  // because LeaveQuestion has to await it and no render depends on it.
  const saving = useRef<Promise<boolean>>(undefined);
  // Compared by content, so undoing an edit by hand makes the form clean again. Once isDone is
  // set, nothing counts as unsaved even though the draft still differs.
  const isUnsaved = !isDone && !isSameData(draft, initialDraft);
  // Delayed, so that a pending navigation can run while the form is still mounted.
  useEffect(() => {
    if (isDone) onClose();
  }, [isDone, onClose]);
  const { name, steps, time, repeatType, intervalValue, intervalUnit } = draft;
  const isInterval = repeatType === 'interval';
  /** A change clears the errors of its field. The steps are also checked against the repeat type. */
  const change = (part: Partial<Draft>) => {
    // Updates from the previous draft and not from the rendered one, so that several changes
    // before the next render do not overwrite each other.
    setDraft((before) => ({ ...before, ...part }));
    // A new repeat type also drops the time error, because the new type may need no time. For
    // example, { name } clears the name error alone, while { repeatType } clears those of steps
    // and time.
    setProblems((before) => ({
      ...before,
      ...Object.fromEntries(Object.keys(part).map((field) => [field, undefined])),
      ...(part.repeatType && { steps: undefined, time: undefined }),
    }));
  };
  // The state holds translation keys, which become text here at each render and so follow a change
  // of language.
  const errorOf = (field: keyof Problems) => {
    const problem = problems[field];
    return problem && t(problem);
  };

  const write = async (): Promise<boolean> => {
    // Spreading false adds no keys, so fields that do not fit the repeat type are absent and not
    // undefined. An interval task sends its time, value and unit; a cron task sends none of the
    // three.
    const fields = {
      name,
      commands: serializeStepsToCommands(steps),
      // The time of a cron task may hold its expression, which other types cannot use.
      ...(repeatType !== 'cron' && { time: toTimeInputValue(time) }),
      // A date in the past would end the task at once.
      ...(repeatType === 'once' && { date: '' }),
      ...(isInterval && { intervalValue, intervalUnit }),
      repeatType,
      enabled: true, // a user who changes a disabled task wants it to run
    };
    setIsSaving(true);
    try {
      // In a new task the default time comes before the spread, so it remains only if `fields` has
      // no time, which is the case for cron. An update sends no such default.
      if (task) await host().scheduler.updateTask({ serverId, taskId: task.id, updates: fields });
      else await host().scheduler.addTask({ serverId, task: { time: '00:00:00', ...fields } });
      toast.success(t(task ? 'scheduler.toasts.taskUpdated' : 'scheduler.toasts.taskCreated'), {
        description: t(task ? 'scheduler.toasts.taskSavedSuccess' : 'scheduler.toasts.taskCreatedSuccess'),
      });
      // Set after the host has accepted the task. The effect above closes the form once this state
      // is rendered.
      setIsDone(true);
      return true;
    } catch (error) {
      toastFailure(t('scheduler.toasts.failedToSave'), error);
      // Failure is reported as false and not as a rejection, so whoever awaits `saving` needs no
      // catch. The form stays open with the draft intact.
      return false;
    } finally {
      setIsSaving(false);
    }
  };
  // Validates, then starts the write without waiting for it. The callback runs when a field is
  // invalid and nothing is written; the save button passes none.
  const save = (onProblem = () => {}) => {
    const newProblems = problemsOf(draft);
    // Stored even when there are no problems, so that errors from an earlier attempt disappear.
    setProblems(newProblems);
    // While a write is running, a second call starts nothing, and `saving` keeps the promise of
    // the first. This prevents a new task from being added twice.
    if (Object.values(newProblems).some(Boolean)) onProblem();
    else if (!isSaving) saving.current = write();
  };
  // Hands onClose to the leave guard instead of calling it, so that the close and back buttons do
  // not bypass the question about unsaved changes.
  const leave = () => void navigateWithDashboardLeaveGuard(onClose);

  return (
    <TabPage
      title={t(task ? 'scheduler.form.editTitle' : 'scheduler.form.createTitle')}
      actions={
        <IconButton label={t('common.close')} onClick={leave}>
          <X aria-hidden />
        </IconButton>
      }
      footer={
        <>
          <Button variant="quiet" onClick={leave}>
            {t('scheduler.form.back')}
          </Button>
          <Button variant="main" loading={isSaving} onClick={() => save()}>
            {t(task ? 'scheduler.form.updateTask' : 'scheduler.form.saveTask')}
          </Button>
        </>
      }
    >
      <div className="@container flex flex-col gap-5">
        <Field label={t('scheduler.form.taskNameLabel')} error={errorOf('name')}>
          <Input
            autoFocus
            placeholder={t('scheduler.form.taskNamePlaceholder')}
            value={name}
            onChange={(event) => change({ name: event.target.value })}
          />
        </Field>
        <StepsEditor steps={steps} onChange={(next) => change({ steps: next })} error={errorOf('steps')} />
        <RepeatChoice
          value={repeatType}
          kinds={
            task && !OFFERED_REPEATS.some((kind) => kind === task.repeatType)
              ? [...OFFERED_REPEATS, draftOf(task).repeatType]
              : OFFERED_REPEATS
          }
          onValueChange={(next) => change({ repeatType: next })}
        />
        {needsTime(repeatType) && (
          <div className="grid items-start gap-3 @min-[480px]:grid-cols-[repeat(3,minmax(0,1fr))]">
            {isInterval && (
              <div className="flex items-end gap-2">
                <Field label={t('scheduler.form.everyLabel')}>
                  <NumberField
                    className="w-18"
                    min={1}
                    value={intervalValue}
                    onValueChange={(value) => change({ intervalValue: value })}
                  />
                </Field>
                <Select
                  className="min-w-0 flex-1"
                  label={t('scheduler.form.timeUnitsLabel')}
                  value={intervalUnit}
                  onValueChange={(unit) => change({ intervalUnit: unit })}
                  options={unitOptions}
                />
              </div>
            )}
            <Field
              label={t('scheduler.form.timeLabel')}
              hint={t('scheduler.form.timeHelp')}
              error={errorOf('time')}
            >
              <Input
                placeholder="08:30:00"
                value={time}
                onChange={(event) => change({ time: event.target.value })}
                onBlur={() => setProblems((before) => ({ ...before, time: problemsOf(draft).time }))}
              />
            </Field>
            {isInterval && (
              <Field label={t('scheduler.form.firstRunLabel')}>
                <Input
                  readOnly
                  tabIndex={-1}
                  className="border-transparent! bg-card! text-muted"
                  value={
                    readTime(time)?.toLocaleTimeString(language, { hourCycle: 'h23' }) ??
                    t('scheduler.form.notSet')
                  }
                />
              </Field>
            )}
          </div>
        )}
      </div>
      <LeaveQuestion
        description={t('scheduler.form.unsavedDesc')}
        isUnsaved={isUnsaved}
        isSaving={isSaving}
        hasChanges={async () => !(await saving.current) && isUnsaved}
        onSave={save}
        onDiscard={() => setIsDone(true)}
      />
    </TabPage>
  );
}

interface RepeatProps {
  readonly value: RepeatType;
  /**
   * Shown in this order. An edited task whose type is not among the offered ones adds its own at
   * the end, so that the current value still has a button.
   */
  readonly kinds: readonly RepeatType[];
  readonly onValueChange: (value: RepeatType) => void;
}

/** The repeat type of the task. */
function RepeatChoice({ value, kinds, onValueChange }: RepeatProps): ReactNode {
  const { t } = useTranslation('dashboard');
  return (
    <Field label={t('scheduler.form.repeatLabel')}>
      <RadioGroup.Root
        aria-label={t('scheduler.form.repeatLabel')}
        value={value}
        onValueChange={(next) => {
          // Radix reports a plain string. Looking it up in `kinds` gives back a RepeatType without
          // a cast and ignores a value that is not on show.
          const kind = kinds.find((candidate) => candidate === next);
          if (kind) onValueChange(kind);
        }}
        className="flex gap-0.5 rounded-lg border bg-card p-0.5"
      >
        {kinds.map((kind) => {
          const { label, Icon } = REPEAT_KINDS[kind];
          return (
            <RadioGroup.Item
              key={kind}
              value={kind}
              title={t(label)}
              className="flex h-7 min-w-0 flex-1 items-center justify-center gap-1.5 rounded-md px-2 font-medium text-muted transition-colors hover:text-text data-[state=checked]:bg-accent-soft data-[state=checked]:text-accent"
            >
              <Icon aria-hidden className="size-4 shrink-0" />
              <span className="truncate">{t(label)}</span>
            </RadioGroup.Item>
          );
        })}
      </RadioGroup.Root>
    </Field>
  );
}
