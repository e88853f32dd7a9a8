import { type RefObject, useEffect, useRef } from 'react';

/** Tells work that takes a while whether the user has left its screen meanwhile. */
export function useIsShown(): Readonly<RefObject<boolean>> {
  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);
  return isShown;
}
