import { useState } from 'react';
import { useMediaQuery } from '../../../hooks/useMediaQuery';

const FRIENDS_PANEL_COLLAPSED_SESSION_KEY = 'vezorivarive-friends-panel-collapsed';

/** The user's choice since the application's start, if any. */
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
    // The next visit then starts with the default.
  }
}

/**
 * The friends panel beside the servers. In a small window it is a bar below them until the user expands it.
 */
export function useFriendsPanel() {
  const isBelowServers = useMediaQuery('(max-width: 1000px)');
  const [isWanted, setIsWanted] = useState(wasExpanded);
  const isExpanded = isWanted ?? !isBelowServers;
  const onToggleExpand = () => {
    setIsWanted(!isExpanded);
    remember(!isExpanded);
  };
  return { isBelowServers, isExpanded, onToggleExpand };
}
