import { CircleQuestionMark } from 'lucide-react';
import { RadioGroup } from 'radix-ui';
import { type ReactNode, useId } from 'react';
import { cx } from '../../lib/cx';
import { useTranslation } from '../../locales/useTranslation';
import { useField } from './field-context';
import { Tooltip } from './Tooltip';

export interface CardRadioOption<Value extends string> {
  readonly value: Value;
  readonly label: string;
  readonly description?: ReactNode;
  readonly icon?: ReactNode;
  readonly disabled?: boolean;
  /** Says why the option is disabled; shown only then. */
  readonly tooltip?: string;
  /** More to read, behind a question mark beside the label. */
  readonly help?: string;
}

interface Props<Value extends string> {
  readonly options: readonly CardRadioOption<Value>[];
  readonly value: Value | undefined;
  readonly onValueChange: (value: Value) => void;
  readonly disabled?: boolean;
  /** The accessible name, where no Field gives one. */
  readonly label?: string;
  readonly className?: string;
}

/** Few choices that need a word of explanation: one card for each, all of it clickable. */
export function CardRadioGroup<Value extends string>(props: Props<Value>) {
  const { options, value, onValueChange, disabled, label, className } = props;
  return (
    <RadioGroup.Root
      {...useField()}
      aria-label={label}
      value={value ?? ''}
      onValueChange={(chosen) => {
        const option = options.find((candidate) => candidate.value === chosen);
        if (option) onValueChange(option.value);
      }}
      disabled={disabled}
      className={cx('flex flex-col gap-2', className)}
    >
      {options.map((option) => (
        <RadioCard key={option.value} option={option} disabled={disabled || option.disabled} />
      ))}
    </RadioGroup.Root>
  );
}

interface CardProps {
  readonly option: CardRadioOption<string>;
  readonly disabled?: boolean;
}

function RadioCard({ option, disabled }: CardProps) {
  const { t } = useTranslation('common');
  const id = useId();
  const card = (
    <div
      className={cx(
        'group relative flex items-start gap-3 rounded-xl border border-line-strong p-3.5 transition-colors has-data-[state=checked]:border-accent has-data-[state=checked]:bg-accent-soft',
        disabled ? 'opacity-45' : 'hover:bg-raised/50',
      )}
    >
      {/* The control lies under the texts and fills the card. */}
      <RadioGroup.Item
        value={option.value}
        disabled={disabled}
        aria-labelledby={`${id}-label`}
        aria-describedby={option.description ? `${id}-description` : undefined}
        className="absolute inset-0 rounded-[inherit]"
      />
      {option.icon && (
        <span className="pointer-events-none relative mt-0.5 text-muted transition-colors group-has-data-[state=checked]:text-accent [&>svg]:size-4">
          {option.icon}
        </span>
      )}
      <div className="pointer-events-none relative min-w-0 flex-1">
        <div className="flex items-center gap-1.5">
          <span id={`${id}-label`} className="font-medium">
            {option.label}
          </span>
          {option.help && (
            <Tooltip text={option.help}>
              <button
                type="button"
                aria-label={t('common.moreAbout', { name: option.label })}
                className="pointer-events-auto rounded-full text-faint transition-colors hover:text-text"
              >
                <CircleQuestionMark className="size-3.5" aria-hidden />
              </button>
            </Tooltip>
          )}
        </div>
        {option.description && (
          <p id={`${id}-description`} className="text-xs text-muted">
            {option.description}
          </p>
        )}
      </div>
      <span
        aria-hidden
        className="pointer-events-none relative mt-0.5 grid size-4 shrink-0 place-items-center rounded-full border border-line-strong transition-colors group-has-data-[state=checked]:border-accent group-has-data-[state=checked]:bg-accent"
      >
        <span className="size-1.5 rounded-full bg-on-accent opacity-0 group-has-data-[state=checked]:opacity-100" />
      </span>
    </div>
  );
  return option.disabled && option.tooltip ? <Tooltip text={option.tooltip}>{card}</Tooltip> : card;
}
