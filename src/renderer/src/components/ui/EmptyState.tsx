import { SANDBANK } from './pictures/scenes';
import { ScreenState, type ScreenStateProps } from './ScreenState';

/** An empty list, with an action to add the first entry, or a search without results. */
export function EmptyState(props: ScreenStateProps) {
  return <ScreenState {...props} picture={SANDBANK} />;
}
