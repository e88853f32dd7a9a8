/*
 * Wraps a square button in a tooltip and uses one label for both the tooltip text and the
 * accessible name, so the two cannot differ.
 */
import { Button, type ButtonProps } from './Button';
import { Tooltip } from './Tooltip';

interface Props extends Omit<ButtonProps, 'square' | 'aria-label'> {
  /** The accessible name and the tooltip. */
  readonly label: string;
  readonly tooltipSide?: 'top' | 'right' | 'bottom' | 'left';
}

export function IconButton({ label, tooltipSide, variant = 'quiet', ...rest }: Props) {
  return (
    <Tooltip text={label} side={tooltipSide}>
      <Button {...rest} variant={variant} square aria-label={label} />
    </Tooltip>
  );
}
