/*
 * Edits an ordered list of task steps that the parent owns: every edit builds a new array and
 * hands it to onChange, and the screen follows when the new `steps` come back. Steps are matched
 * by id when their content changes and by index when they are moved or removed. Moves and removals
 * also put the keyboard focus on a sensible button afterwards, which needs the new list to be in
 * the DOM first.
 */
import { ArrowDown, ArrowUp, ChevronDown, Plus, X } from 'lucide-react';
import { useId, useRef } from 'react';
import { flushSync } from 'react-dom';
import { toast } from 'sonner';
import { cx } from '../../../../lib/cx';
import { useTranslation } from '../../../../locales/useTranslation';
import { Button } from '../../../ui/Button';
import { IconButton } from '../../../ui/IconButton';
import { Input } from '../../../ui/Input';
import { Menu } from '../../../ui/Menu';
import { NumberField } from '../../../ui/NumberField';
import { KINDS_IN_ORDER, newStep, STEP_KINDS, type StepKind, type StepRow } from './task-steps';

interface Props {
  readonly steps: readonly StepRow[];
  readonly onChange: (steps: readonly StepRow[]) => void;
  readonly error?: string;
}

/**
 * These names are also the data-action values in the markup, through which changeOrder finds a
 * button again.
 */
type StepAction = 'up' | 'down' | 'remove';

/** The steps of a task, in order. */
export function StepsEditor({ steps, onChange, error }: Props) {
  const { t } = useTranslation('dashboard');
  const errorId = useId();
  // Its children must be exactly the step rows, since changeOrder looks a step up by its position
  // among them.
  const list = useRef<HTMLOListElement>(null);
  // Builds the same menu for two uses: the add button appends a step of the chosen kind, and a
  // row's own menu changes the kind of that step.
  const kindEntries = (choose: (kind: StepKind) => void) =>
    KINDS_IN_ORDER.map((kind) => {
      const { label, Icon } = STEP_KINDS[kind];
      return {
        kind: 'action' as const,
        id: kind,
        label: t(label),
        icon: <Icon aria-hidden />,
        onSelect: () => choose(kind),
      };
    });
  // Replaces just the given fields. A step switched from command to wait and back therefore still
  // has its command text.
  const changeStep = (id: number, part: Partial<StepRow>) =>
    onChange(steps.map((step) => (step.id === id ? { ...step, ...part } : step)));
  /**
   * A moved, removed or disabled button loses the focus, which then moves to the step at the given position.
   */
  const changeOrder = (next: readonly StepRow[], place: number, action: StepAction) => {
    // Without flushSync, React could render after this handler, and the query below would find the
    // old rows and the old disabled states.
    flushSync(() => onChange(next));
    const step = list.current?.children[place];
    // Disabled buttons cannot take the focus, so they are left out. The row hides its buttons by
    // width and opacity, which leaves them focusable, and the focus then makes them visible.
    const buttons = [...(step?.querySelectorAll<HTMLElement>('[data-action]:enabled') ?? [])];
    // The same action is preferred, so that repeated key presses keep moving a step. A step that
    // has just reached the top has no enabled up button, and the focus goes to its down button
    // instead.
    (buttons.find(({ dataset }) => dataset.action === action) ?? buttons[0])?.focus();
  };
  const move = (index: number, by: 1 | -1) => {
    const moved = [...steps];
    // The inner splice runs first and takes the step out; the outer one inserts it into the
    // shortened list. Moving A down in [A, B, C] gives [B, C] and then [B, A, C]. The disabled
    // buttons at both ends keep index + by within the list; -1 would count from its end.
    moved.splice(index + by, 0, ...moved.splice(index, 1));
    changeOrder(moved, index + by, by === 1 ? 'down' : 'up');
  };
  const remove = (index: number) => {
    // A task keeps at least one step. After a removal the focus goes to the step that takes the
    // free place, or to the new last one: removing index 2 of 3 gives min(2, 1) = 1.
    if (steps.length === 1) toast.warning(t('scheduler.validation.atLeastOneStep'));
    else changeOrder(steps.toSpliced(index, 1), Math.min(index, steps.length - 2), 'remove');
  };

  return (
    <section aria-label={t('scheduler.form.stepsLabel')} aria-describedby={error && errorId}>
      <div className="mb-1.5 flex items-center justify-between">
        <h3 className="font-medium">{t('scheduler.form.stepsLabel')}</h3>
        <Menu entries={kindEntries((kind) => onChange([...steps, newStep({ kind })]))}>
          <Button size="small" variant="soft">
            <Plus aria-hidden />
            {t('scheduler.form.addStep')}
          </Button>
        </Menu>
      </div>
      <ol ref={list} className="rounded-xl border bg-card py-1">
        {steps.map(({ id, kind, command, seconds }, index) => {
          const { label, Icon } = STEP_KINDS[kind];
          // These kinds have an input beside the menu, so in a narrow container their label is
          // left to screen readers and the icon stays. The command input strips leading slashes,
          // as one is drawn in front of it: "/say hi" is stored as "say hi".
          const hasField = kind === 'command' || kind === 'wait';
          return (
            <li
              key={id}
              className="group/step flex h-10 items-center gap-2 pr-1 pl-3 transition-colors hover:bg-raised/40"
            >
              <span aria-hidden className="w-5 shrink-0 text-xs text-muted tabular-nums">
                {index + 1}
              </span>
              <Menu align="start" entries={kindEntries((next) => changeStep(id, { kind: next }))}>
                <Button
                  title={t(label)}
                  className={cx(
                    'w-52 justify-start! *:w-full',
                    hasField ? '@max-[440px]:w-14 @max-[440px]:px-2' : 'min-w-0 shrink!',
                  )}
                >
                  <Icon aria-hidden className="shrink-0" />
                  <span className={cx('truncate', hasField && '@max-[440px]:sr-only')}>{t(label)}</span>
                  <ChevronDown aria-hidden className="ml-auto shrink-0 text-muted" />
                </Button>
              </Menu>
              {kind === 'command' && (
                <Input
                  mono
                  className="min-w-0 flex-1"
                  icon={<span className="font-mono text-accent">/</span>}
                  aria-label={t(label)}
                  title={command}
                  placeholder={t('scheduler.form.commandPlaceholder')}
                  value={command}
                  onChange={(event) => changeStep(id, { command: event.target.value.replace(/^\/+/, '') })}
                />
              )}
              {kind === 'wait' && (
                <>
                  <span className="w-20 shrink-0">
                    <NumberField
                      label={t('scheduler.form.seconds')}
                      min={1}
                      value={seconds}
                      onValueChange={(value) => changeStep(id, { seconds: value })}
                    />
                  </span>
                  <span className="text-muted">{t('scheduler.form.seconds')}</span>
                </>
              )}
              {/* Takes space only while it is visible. */}
              <span
                className={cx(
                  'ml-auto flex max-w-0 overflow-hidden opacity-0 group-focus-within/step:max-w-none group-focus-within/step:opacity-100 group-hover/step:max-w-none group-hover/step:opacity-100',
                  !hasField && 'shrink-0',
                )}
              >
                <IconButton
                  label={t('scheduler.form.moveUp')}
                  data-action={'up' satisfies StepAction}
                  disabled={index === 0}
                  onClick={() => move(index, -1)}
                >
                  <ArrowUp aria-hidden />
                </IconButton>
                <IconButton
                  label={t('scheduler.form.moveDown')}
                  data-action={'down' satisfies StepAction}
                  disabled={index === steps.length - 1}
                  onClick={() => move(index, 1)}
                >
                  <ArrowDown aria-hidden />
                </IconButton>
                <IconButton
                  label={t('scheduler.form.removeStep')}
                  data-action={'remove' satisfies StepAction}
                  onClick={() => remove(index)}
                >
                  <X aria-hidden />
                </IconButton>
              </span>
            </li>
          );
        })}
      </ol>
      {error && (
        <p id={errorId} role="alert" className="mt-1.5 text-xs text-danger">
          {error}
        </p>
      )}
    </section>
  );
}
