import { SANDBANK } from './pictures/scenes';
import { ScreenState, type ScreenStateProps } from './ScreenState';

/** There is nothing yet, and the action begins it; or a search found nothing. */
export function EmptyState(props: ScreenStateProps) {
  return <ScreenState {...props} picture={SANDBANK} />;
}
