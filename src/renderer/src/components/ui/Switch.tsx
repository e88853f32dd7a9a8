import { Switch as Radix } from 'radix-ui';
import { useField } from './field-context';

interface Props {
  readonly checked: boolean;
  readonly onCheckedChange: (checked: boolean) => void;
  readonly disabled?: boolean;
  /** The accessible name, where no Field or SettingRow gives one. */
  readonly label?: string;
}

export function Switch({ label, ...rest }: Props) {
  return (
    <Radix.Root
      {...useField()}
      {...rest}
      aria-label={label}
      className="group flex h-5 w-9 shrink-0 items-center rounded-full border border-line-strong bg-raised px-0.5 transition-colors disabled:opacity-45 data-[state=checked]:justify-end data-[state=checked]:border-transparent data-[state=checked]:bg-accent"
    >
      <Radix.Thumb className="size-3.5 rounded-full bg-muted transition-colors data-[state=checked]:bg-on-accent" />
    </Radix.Root>
  );
}
