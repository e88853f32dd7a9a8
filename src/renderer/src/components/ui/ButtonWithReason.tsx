import { Button, type ButtonProps } from './Button';
import { Tooltip } from './Tooltip';

interface Props extends ButtonProps {
  /** Why the button is disabled, in one sentence. */
  readonly reason?: string;
}

/** A button that can be disabled and still explains why to mouse, keyboard and screen reader users. */
export function ButtonWithReason({ reason, ...rest }: Props) {
  const explanation = [rest['aria-description'], reason].filter(Boolean).join('. ');
  const disabledProps = reason && { disabled: false, 'aria-disabled': true, 'aria-description': explanation };
  return (
    <Tooltip text={reason} opensOnPress={Boolean(reason)}>
      <Button {...rest} {...disabledProps} />
    </Tooltip>
  );
}
