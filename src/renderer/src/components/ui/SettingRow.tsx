import { type ReactNode, useId } from 'react';
import { FieldContext } from './field-context';

interface Props {
  readonly label: string;
  readonly description?: string;
  /** One control. */
  readonly children: ReactNode;
}

/** One setting of a list: what it is on the left, its control on the right. */
export function SettingRow({ label, description, children }: Props) {
  const id = useId();
  const wiring = {
    id,
    'aria-labelledby': `${id}-label`,
    'aria-describedby': description ? `${id}-description` : undefined,
  };
  return (
    <div className="flex min-h-14 items-center justify-between gap-6 border-b px-4 py-2.5 last:border-b-0">
      <div className="min-w-0">
        <label id={`${id}-label`} htmlFor={id} className="font-medium">
          {label}
        </label>
        {description && (
          <p id={`${id}-description`} className="text-xs text-muted">
            {description}
          </p>
        )}
      </div>
      <FieldContext value={wiring}>{children}</FieldContext>
    </div>
  );
}
