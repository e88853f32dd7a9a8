import { useState } from 'react';
import { useMediaQuery } from '../../../hooks/useMediaQuery';

const FRIENDS_PANEL_COLLAPSED_SESSION_KEY = 'vezorivarive-friends-panel-collapsed';

/** What the user has chosen since the start, if anything. */
function wasExpanded(): boolean | undefined {
  try {
    const isCollapsed = sessionStorage.getItem(FRIENDS_PANEL_COLLAPSED_SESSION_KEY);
    return isCollapsed === null ? undefined : isCollapsed !== 'true';
  } catch {
    return undefined;
  }
}

function remember(isExpanded: boolean): void {
  try {
    sessionStorage.setItem(FRIENDS_PANEL_COLLAPSED_SESSION_KEY, String(!isExpanded));
  } catch {
    // Then it is on the next visit as it was at first.
  }
}

/** The friends beside the servers. In a small window they are a bar below them, until the user wants more of them. */
export function useFriendsPanel() {
  const isFlat = useMediaQuery('(max-width: 1000px)');
  const [isWanted, setIsWanted] = useState(wasExpanded);
  const isExpanded = isWanted ?? !isFlat;
  const onToggleExpand = () => {
    setIsWanted(!isExpanded);
    remember(!isExpanded);
  };
  return { isFlat, isExpanded, onToggleExpand };
}
