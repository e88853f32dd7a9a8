/*
 * Draws numbered steps joined by lines, in which the finished ones are buttons that lead back. The
 * caller holds the current step, and the position of its id in the list decides which steps are
 * finished, current or still ahead. An invisible ruler with all labels is compared with the width
 * of the list, and the result switches between the full and the tight layout.
 */
import { Check } from 'lucide-react';
import { useLayoutEffect, useRef, useState } from 'react';
import { cx } from '../../lib/cx';

interface Step<Id extends string> {
  readonly id: Id;
  readonly label: string;
}

interface Props<Id extends string> {
  readonly steps: readonly Step<Id>[];
  readonly current: Id;
  /** Called when the user reopens a finished step. */
  readonly onSelect: (id: Id) => void;
  /** The accessible name. */
  readonly label: string;
  readonly className?: string;
}

/** The progress through several steps. When the labels do not fit, only the current step shows its label. */
export function Steps<Id extends string>({ steps, current, onSelect, label, className }: Props<Id>) {
  const list = useRef<HTMLOListElement>(null);
  // Each ruler label has 34 pixels of padding for the circle and its gap, and the 40 pixels
  // between labels stand for a line and the gaps around it. Three labels of 60, 80 and 70 pixels
  // need 102 + 210 + 80 = 392 pixels, so a list of 380 is tight.
  const ruler = useRef<HTMLDivElement>(null);
  const [isTight, setIsTight] = useState(false);
  useLayoutEffect(() => {
    const measure = () => {
      // The ruler looks the same in both layouts, so switching does not change the measurement and
      // cannot flip back and forth. An equal width still counts as fitting.
      if (list.current && ruler.current) setIsTight(ruler.current.offsetWidth > list.current.offsetWidth);
    };
    // Runs before the browser paints, so the full layout does not flash first in a narrow space.
    measure();
    const observer = new ResizeObserver(measure);
    // The list reports a change of the available space, the ruler a change of the labels. That is
    // why the effect needs no dependencies.
    for (const element of [list.current, ruler.current]) if (element) observer.observe(element);
    return () => observer.disconnect();
  }, []);
  // An unknown id gives -1, which leaves every step ahead. With position 1 of three steps, the
  // first is finished, the second current and the third ahead.
  const position = steps.findIndex(({ id }) => id === current);

  return (
    <nav aria-label={label} className={cx('relative overflow-hidden', className)}>
      {/* The minimum width of the list with all labels and lines of 16 pixels. */}
      <div
        ref={ruler}
        aria-hidden
        className="invisible absolute flex w-max gap-10 font-semibold whitespace-nowrap"
      >
        {steps.map((step) => (
          <span key={step.id} className="pl-8.5">
            {step.label}
          </span>
        ))}
      </div>
      <ol ref={list} className={cx('flex items-center', isTight ? 'gap-2' : 'gap-3')}>
        {steps.map((step, index) => {
          const isFinished = index < position;
          const isCurrent = index === position;
          // Shared by the button of a finished step and the plain span of the others. In the tight
          // layout a hidden label stays readable for screen readers.
          const content = (
            <>
              <span
                className={cx(
                  'grid size-6 shrink-0 place-items-center rounded-full border text-xs font-semibold transition-colors',
                  isCurrent && 'border-transparent bg-accent text-on-accent',
                  isFinished && 'border-transparent bg-accent-soft text-accent',
                  !isCurrent && !isFinished && 'border-line-strong text-muted',
                )}
              >
                {isFinished ? <Check className="size-3.5" aria-hidden /> : index + 1}
              </span>
              <span
                className={cx(
                  'truncate transition-colors',
                  isCurrent ? 'font-semibold' : 'font-medium text-muted group-hover/step:text-text',
                  isTight && !isCurrent && 'sr-only',
                )}
              >
                {step.label}
              </span>
            </>
          );
          return (
            <li
              key={step.id}
              aria-current={isCurrent ? 'step' : undefined}
              title={isTight ? step.label : undefined}
              className={cx(
                'relative flex min-w-0 items-center',
                isTight ? 'gap-2' : 'gap-3',
                index < steps.length - 1 && 'flex-auto',
                !(isTight && isCurrent) && 'shrink-0',
              )}
            >
              {isFinished ? (
                <button
                  type="button"
                  onClick={() => onSelect(step.id)}
                  className="group/step flex items-center gap-2.5 rounded-full"
                >
                  {content}
                </button>
              ) : (
                <span className="flex min-w-0 items-center gap-2.5">{content}</span>
              )}
              {index < steps.length - 1 && (
                <span
                  aria-hidden
                  className={cx('h-px min-w-2 flex-1', isFinished ? 'bg-accent/50' : 'bg-line-strong')}
                />
              )}
            </li>
          );
        })}
      </ol>
    </nav>
  );
}
