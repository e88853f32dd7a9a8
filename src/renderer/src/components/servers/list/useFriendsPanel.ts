import { useState } from 'react';
import { useMediaQuery } from '../../../hooks/useMediaQuery';

const FRIENDS_PANEL_COLLAPSED_SESSION_KEY = 'vezorivarive-friends-panel-collapsed';

function isCollapsed(): boolean {
  try {
    return sessionStorage.getItem(FRIENDS_PANEL_COLLAPSED_SESSION_KEY) === 'true';
  } catch {
    return false;
  }
}

function remember(isExpanded: boolean): void {
  try {
    if (isExpanded) sessionStorage.removeItem(FRIENDS_PANEL_COLLAPSED_SESSION_KEY);
    else sessionStorage.setItem(FRIENDS_PANEL_COLLAPSED_SESSION_KEY, 'true');
  } catch {
    // Then it is open again on the next visit.
  }
}

/** The friends beside the servers. In a small window they are a bar below them, until the user wants more of them. */
export function useFriendsPanel() {
  const isFlat = useMediaQuery('(max-width: 1000px)');
  const [isWanted, setIsWanted] = useState(() => (isCollapsed() ? false : undefined));
  const isExpanded = isWanted ?? !isFlat;
  const onToggleExpand = () => {
    setIsWanted(!isExpanded);
    remember(!isExpanded);
  };
  return { isFlat, isExpanded, onToggleExpand };
}
