import { Button, type ButtonProps } from './Button';
import { Tooltip } from './Tooltip';

interface Props extends ButtonProps {
  /** Why the button is disabled, in one sentence. */
  readonly reason?: string;
}

/** A button that can be disabled and still explains why to mouse, keyboard and screen reader users. */
export function ButtonWithReason({ reason, ...rest }: Props) {
  const about = [rest['aria-description'], reason].filter(Boolean).join('. ');
  const rests = reason && { disabled: false, 'aria-disabled': true, 'aria-description': about };
  return (
    <Tooltip text={reason} opensOnPress={Boolean(reason)}>
      <Button {...rest} {...rests} />
    </Tooltip>
  );
}
