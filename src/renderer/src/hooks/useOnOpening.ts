import { useState } from 'react';

/** Lets a dialog begin anew each time it opens, before its last content is seen again. `begin` sets state. */
export function useOnOpening(isOpen: boolean, begin: () => void): void {
  const [wasOpen, setWasOpen] = useState(false);
  if (isOpen === wasOpen) return;
  setWasOpen(isOpen);
  if (isOpen) begin();
}
