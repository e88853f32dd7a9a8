import { Button, type ButtonProps } from './Button';
import { Tooltip } from './Tooltip';

interface Props extends ButtonProps {
  /** Why it cannot be used now, in a sentence. */
  readonly reason?: string;
}

/** A button that keeps its place while it cannot be used, and says why. */
export function RestingButton({ reason, ...rest }: Props) {
  if (!reason) return <Button {...rest} />;
  return (
    <Tooltip text={reason}>
      {/* A disabled button takes no pointer: the frame around it explains why. */}
      <span className="inline-flex">
        <Button {...rest} disabled />
      </span>
    </Tooltip>
  );
}
