import { Button, type ButtonProps } from './Button';
import { Tooltip } from './Tooltip';

interface Props extends ButtonProps {
  /** Why it cannot be used now, in a sentence. */
  readonly reason?: string;
}

/** A button that keeps its place while it cannot be used, and says why to mouse, keyboard and screen reader. */
export function RestingButton({ reason, ...rest }: Props) {
  const about = [rest['aria-description'], reason].filter(Boolean).join('. ');
  const rests = reason && { disabled: false, 'aria-disabled': true, 'aria-description': about };
  return (
    <Tooltip text={reason} opensOnPress={Boolean(reason)}>
      <Button {...rest} {...rests} />
    </Tooltip>
  );
}
